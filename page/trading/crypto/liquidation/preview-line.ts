import { createPanelForms } from "../../panel-forms";

/** The liquidation price of the planned position, as a line on the chart. */
export interface ChartPreviewLine {
  price: number;
  label: string;
  title: string;
  confidence: "good" | "rough";
}

/** The preview line of each order panel. The charts that belong to the panel show the line. */
export const previewLines = createPanelForms<{ line: ChartPreviewLine | null }>({ line: null });
