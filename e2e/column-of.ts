/** Runs in the page. Returns the distance from the chart's left edge to the first pixel of this colour, or null. */
export function columnOf(chart: Element, colour: string): number | null {
  const value = Number.parseInt(colour.slice(1), 16);
  const wanted = [value >> 16, (value >> 8) & 255, value & 255];
  const { left } = chart.getBoundingClientRect();
  for (const canvas of chart.querySelectorAll("canvas")) {
    const { width, height } = canvas;
    const box = canvas.getBoundingClientRect();
    const { data } = canvas.getContext("2d")?.getImageData(0, Math.floor(height / 2), width, 1) ?? { data: [] };
    for (let x = 0; x < width; x++)
      if (wanted.every((part, channel) => Math.abs(part - (data[4 * x + channel] ?? 0)) < 20))
        return box.left - left + ((x + 0.5) * box.width) / width;
  }
  return null;
}
