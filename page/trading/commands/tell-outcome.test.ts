import { expect, test } from "vitest";
import { toast } from "../../ui";
import { ProtokollStore } from "./protocol-store";
import { tellFault, tellIgnoredPress, tellLearned, tellOutcome } from "./tell-outcome";

test("only the newest two successes stay beside the ticket, all failures stay, and the log contains every outcome", () => {
  const tell = (id: string, isThere = true) =>
    tellLearned({ id, panelId: "trade", text: id, isThere, where: "Nordwind EURUSD" });
  for (const id of ["1", "2"]) tell(id);
  tell("failed", false);
  for (const id of ["3", "4"]) tell(id);
  expect(toast.list().map(({ text }) => text)).toEqual(["failed", "3", "4"]);
  expect(ProtokollStore.getState().eintraege.map(({ text }) => text)).toEqual(["4", "3", "failed", "2", "1"]);
});

test("a failure is shown longer than a success, and a failed close until the user closes the message", () => {
  const told = (result: "done" | "refused", isVital = false) => {
    tellOutcome({ id: "1", name: "Buy", panelId: "spot", isVital }, { result, message: "" }, { text: "" });
    return toast.list().find(({ place }) => place === "spot")?.duration;
  };
  expect([told("done"), told("refused"), told("refused", true)]).toEqual([5000, 12_000, null]);
});

test("the reason why nothing was sent replaces an earlier failure, but not the message of an order that was carried out", () => {
  const after = (result: "done" | "refused") => {
    tellOutcome({ id: "1", name: "Buy", panelId: "twice" }, { result, message: "refused" }, { text: "carried out" });
    tellFault("twice", "too many orders");
    return toast.list().flatMap(({ place, text }) => (place === "twice" ? [text] : []));
  };
  expect(after("done")).toEqual(["carried out", "too many orders"]);
  expect(after("refused")).toEqual(["too many orders"]);
});

test("when a position could be closed after all, the failure disappears, also after an ignored press", () => {
  const close = { id: "1", name: "Close", panelId: "retry", ticket: "7", isVital: true };
  tellIgnoredPress("retry", "Buy", true);
  tellOutcome(close, { result: "refused", message: "" }, { text: "" });
  tellOutcome({ ...close, id: "2" }, { result: "done", message: "" }, { text: "" });
  expect(toast.list().flatMap(({ place, tone }) => (place === "retry" ? [tone] : []))).toEqual(["error", "success"]);
});
