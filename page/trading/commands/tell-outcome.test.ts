import { expect, test } from "vitest";
import { toast } from "../../ui";
import { ProtokollStore } from "./protocol-store";
import { tellLearned, tellOutcome } from "./tell-outcome";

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
