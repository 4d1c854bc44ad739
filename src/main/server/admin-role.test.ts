import { expect, test, vi } from "vitest";
import type { ApiFetchResult } from "../../page-api/types";
import { createAdminRole } from "./admin-role";

test.each([
  [{ status: 200, ok: true, data: { admin: true } }, true],
  [{ status: 200, ok: true, data: { admin: "true" } }, false],
  [{ status: 401, ok: false, data: { admin: true } }, false],
  [{ status: 0, ok: false, error: "timeout" }, false],
  [new Error("refused"), false],
])("only an administrator sees the link to the admin page: %o", async (answer: ApiFetchResult | Error, admin) => {
  const show = vi.fn();
  createAdminRole(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  }, show).refresh();
  await vi.waitFor(() => expect(show.mock.calls).toEqual([[admin]]));
});

test("a late answer isn't taken for the role of the next user", async () => {
  const show = vi.fn();
  const answers: ((admin: boolean) => void)[] = [];
  const role = createAdminRole(
    () => new Promise((resolve) => answers.push((admin) => resolve({ status: 200, ok: true, data: { admin } }))),
    show,
  );
  role.refresh();
  role.refresh();
  answers[1]?.(false);
  answers[0]?.(true);
  await new Promise(setImmediate);
  expect(show.mock.calls).toEqual([[false]]);
});
