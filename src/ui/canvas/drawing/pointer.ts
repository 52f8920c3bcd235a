import type { Point } from '@/graphics/shapes'

/** From places on the screen to canvas units, however the canvas is scaled. Measures once. */
export function canvasCoordinates(canvas: Element, width: number, height: number): (event: MouseEvent) => Point {
  const box = canvas.getBoundingClientRect()
  return ({ clientX, clientY }) => ({
    x: ((clientX - box.left) * width) / Math.max(1, box.width),
    y: ((clientY - box.top) * height) / Math.max(1, box.height),
  })
}
