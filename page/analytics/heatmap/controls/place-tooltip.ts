/** Right of and below the pointer; on its other side where there is no room. */
export function placeTooltip(
  x: number,
  y: number,
  areaWidth: number,
  areaHeight: number,
  boxWidth = 130,
  boxHeight = 40,
  gap = 16,
): { left: number; top: number } {
  const beside = (at: number, size: number, room: number) =>
    Math.max(0, at + gap + size <= room ? at + gap : at - gap - size);
  return { left: beside(x, boxWidth, areaWidth), top: beside(y, boxHeight, areaHeight) };
}
