import type { ChartOverlayProps } from "../../chart/contract";
import { IndicatorIcon } from "../../controls/toolbar-icons";
import { Badge, Button } from "../../ui";
import { useIndicators } from "../indicator-store";

/** Opens the indicator picker, and shows how many indicators the chart has. */
export function PickerButton({ panelId, openDialog }: ChartOverlayProps) {
  const count = useIndicators(panelId).length;
  return (
    <Button
      variant="ghost"
      icon={<IndicatorIcon />}
      aria-label="Indikatoren"
      title={count > 0 ? `Indikatoren (${count} aktiv)` : "Indikatoren"}
      onClick={() => openDialog("indicatorPicker")}
    >
      Indikatoren {count > 0 && <Badge tone="accent">{count}</Badge>}
    </Button>
  );
}
