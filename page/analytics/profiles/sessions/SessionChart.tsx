import { type PointerEvent, useCallback, useEffect, useRef, useState } from "react";
import type { SessionProfileResult } from "../../../indicators/profiles/session-profiles";
import { useT } from "../../../texts";
import { PointMenu } from "../../../ui";
import { wheelZoom } from "../../canvas/wheel-zoom";
import type { PanelPlace } from "./chart-levels";
import { axisOf, axisWidthOf, drawSessionProfiles, type SessionScene } from "./draw-sessions";
import styles from "./Profil.module.css";
import { usePaintedCanvas } from "./painted-canvas";
import { moveBy, type PriceSpan, priceAt, zoomAround } from "./price-axis";
import { type Spot, spotMenu } from "./spot-menu";

const WHEEL_STEP = 1.2;

interface Props {
  scene: SessionScene;
  place: PanelPlace;
  /** True if a press draws something. False if a press moves the price range. */
  isDrawing: boolean;
  onDraw(spot: Spot): void;
  /** Called with the new price range. Null means the automatic range. */
  onSpan(span: PriceSpan | null): void;
}

/** Shows the profiles side by side, with a common price axis that can be zoomed and moved. */
export function SessionChart({ scene, place, isDrawing, onDraw, onSpan }: Props) {
  const t = useT();
  const drag = useRef<{ y: number; span: PriceSpan } | null>(null);
  const [hover, setHover] = useState<(Spot & { x: number; y: number }) | null>(null);
  const [menu, setMenu] = useState<{ spot: Spot; at: { x: number; y: number } } | null>(null);
  const canvas = usePaintedCanvas(
    `profile ${place.panelId}`,
    useCallback((sheet) => drawSessionProfiles(sheet, scene), [scene]),
  );
  useWheelZoom(canvas, scene, onSpan);

  const spotAt = ({ nativeEvent: { offsetX, offsetY }, currentTarget }: React.MouseEvent): Spot => ({
    price: priceAt(axisOf(scene.span, currentTarget.clientHeight), offsetY),
    profile: profileAt(scene, offsetX, currentTarget.clientWidth),
  });
  const press = (event: PointerEvent) => {
    if (event.button === 2) return;
    setHover(null);
    if (isDrawing) return onDraw(spotAt(event));
    drag.current = { y: event.nativeEvent.offsetY, span: scene.span };
    event.currentTarget.setPointerCapture(event.pointerId);
  };
  const move = (event: PointerEvent) => {
    const { offsetX: x, offsetY: y } = event.nativeEvent;
    if (!drag.current) return setHover({ ...spotAt(event), x, y });
    const { span, y: from } = drag.current;
    const { height } = axisOf(span, event.currentTarget.clientHeight);
    onSpan(moveBy(span, ((y - from) / height) * (span.hi - span.lo)));
  };
  const release = () => {
    drag.current = null;
  };
  return (
    <>
      <canvas
        ref={canvas}
        role="img"
        aria-label={t("profil.titel")}
        className={styles.canvas}
        data-drawing={isDrawing || undefined}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        onPointerLeave={() => setHover(null)}
        onDoubleClick={() => !isDrawing && onSpan(null)}
        onContextMenu={(event) => {
          event.preventDefault();
          setMenu({ spot: spotAt(event), at: { x: event.clientX, y: event.clientY } });
        }}
      />
      {hover?.profile && !menu && <HoverBox scene={scene} {...hover} profile={hover.profile} />}
      <PointMenu
        at={menu?.at ?? null}
        items={menu ? spotMenu(t, menu.spot, scene, place) : []}
        onClose={() => setMenu(null)}
      />
    </>
  );
}

interface HoverProps {
  scene: SessionScene;
  profile: SessionProfileResult;
  price: number;
  x: number;
  y: number;
}

function HoverBox({ scene: { step, texts, volumeLabel }, profile, price, x, y }: HoverProps) {
  const held = profile.stufen.find(({ preis }) => preis <= price && price < preis + step)?.volumen ?? 0;
  return (
    <div className={styles.hover} style={{ "--x": `${x}px`, "--y": `${y}px` } as React.CSSProperties}>
      <div>
        <b>{texts.price(price)}</b> · {volumeLabel} {texts.volume(held)}
      </div>
      <div>
        {texts.name(profile)} · POC {texts.price(profile.poc)} · VA {texts.price(profile.val)}–
        {texts.price(profile.vah)}
      </div>
    </div>
  );
}

/** Returns the profile at a horizontal position, or null over the price axis. */
function profileAt(scene: SessionScene, x: number, width: number): SessionProfileResult | null {
  const { profiles } = scene;
  return profiles[Math.floor((x / (width - axisWidthOf(scene))) * profiles.length)] ?? null;
}

/** Zooms with the wheel. React's `onWheel` can't be used, because it can't keep the page from scrolling. */
function useWheelZoom(canvas: React.RefObject<HTMLCanvasElement | null>, scene: SessionScene, onSpan: Props["onSpan"]) {
  useEffect(() => {
    const element = canvas.current;
    const zoom = (event: WheelEvent) => {
      event.preventDefault();
      const factor = wheelZoom(event, WHEEL_STEP);
      if (!element || factor === 1) return;
      const price = priceAt(axisOf(scene.span, element.clientHeight), event.offsetY);
      const span = zoomAround(scene.span, price, factor, scene.step);
      if (span) onSpan(span);
    };
    element?.addEventListener("wheel", zoom, { passive: false });
    return () => element?.removeEventListener("wheel", zoom);
  }, [canvas, scene, onSpan]);
}
