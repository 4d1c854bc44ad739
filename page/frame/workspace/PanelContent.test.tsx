import { render } from "@testing-library/react";
import { useLayoutEffect } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { usePanelFits } from "../../controls/panel-fit";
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

it("tells a panel that it has room again as soon as the user chooses a smaller text size", async () => {
  const root = document.documentElement;
  vi.spyOn(HTMLElement.prototype, "clientWidth", "get").mockReturnValue(PANELS.trade.least?.[0] ?? 0);
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(PANELS.trade.least?.[1] ?? 0);
  vi.spyOn(PANELS.trade, "load").mockResolvedValue(() => (usePanelFits() ? "has room" : "too small"));
  const { findByText } = render(<PanelContent component="trade" instanceId="trade" where="float" />);
  const choose = (density: string, fontSize: string) => {
    root.style.fontSize = fontSize;
    root.dataset.density = density;
  };
  await findByText("has room");
  choose("xxl", "17px");
  await findByText("too small");
  choose("normal", "13px");
  await findByText("has room");
  root.removeAttribute("style");
});
