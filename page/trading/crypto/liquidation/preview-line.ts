import { createPanelForms } from "../../panel-forms";

/** Where the position that is being planned would be liquidated. */
export interface ChartPreviewLine {
  price: number;
  label: string;
  title: string;
  confidence: "good" | "rough";
}

/** From each order panel to the charts that show its ticket. */
export const previewLines = createPanelForms<{ line: ChartPreviewLine | null }>({ line: null });
