/** Points. */
export interface PageSize {
  readonly width: number
  readonly height: number
}

export const minPdfZoom = 0.1
export const maxPdfZoom = 5

/** CSS pixels for a point at 100 %. */
export const pixelsPerPoint = 96 / 72
