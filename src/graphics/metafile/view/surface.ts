/**
 * Creates the canvas that a picture is drawn on, in a page or in a worker, and hands out its 2D
 * context, with an error where either can't be had.
 */
export type MetafileSurface = HTMLCanvasElement | OffscreenCanvas

export type SurfaceContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

export type SurfaceFactory = (width: number, height: number) => MetafileSurface

/** Makes surfaces in a page and in a worker. */
export const createSurface: SurfaceFactory = (width, height) => {
  if (typeof document !== 'undefined') {
    const canvas = document.createElement('canvas')
    canvas.width = width
    canvas.height = height
    return canvas
  }
  if (typeof OffscreenCanvas !== 'undefined') return new OffscreenCanvas(width, height)
  throw new Error('No Canvas implementation is available; pass options.createCanvas')
}

export function surfaceContext2d(surface: MetafileSurface): SurfaceContext {
  const context = surface.getContext('2d') as SurfaceContext | null
  // An optional chain catches both a null context and an object that lacks the drawing methods.
  if (!context?.fillRect) throw new Error('Canvas surface does not provide a 2D context')
  return context
}
