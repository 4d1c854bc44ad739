import { createPanelForms } from "../../panel-forms";

/** The liquidation price of the planned position, as a line on the chart. */
export interface ChartPreviewLine {
  price: number;
  label: string;
  title: string;
  confidence: "good" | "rough";
}

/**
 * For each order panel, stores the line at the liquidation price of the position that the user is planning there. The
 * charts of the same pair show this line.
 */
export const previewLines = createPanelForms<{ line: ChartPreviewLine | null }>({ line: null });
