import { useLayoutEffect } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { PANELS } from "../panels";
import { PanelContent } from "./PanelContent";

it("all panels of a kind are shown, even if their code arrives while one of them is being mounted", async () => {
  let arrive = (_: () => string) => {};
  const code = new Promise<() => string>((resolve) => {
    arrive = resolve;
  });
  const load = vi.fn(() => code);
  vi.spyOn(PANELS.news, "load").mockImplementation(load);
  const panel = (id: string) => <PanelContent key={id} component="news" instanceId={id} where="dock" />;
  const Arrival = () => {
    useLayoutEffect(() => arrive(() => "content "), []);
    return null;
  };

  const container = document.createElement("div");
  const root = createRoot(container);
  root.render([panel("a")]);
  await vi.waitFor(() => expect(load).toHaveBeenCalled());
  root.render([panel("a"), panel("b"), <Arrival key="arrival" />]);
  await vi.waitFor(() => expect(container.textContent).toBe("content content "));
  root.unmount();
});
