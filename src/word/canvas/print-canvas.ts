import { inject, type InjectionKey } from 'vue'
import type { LayoutPage } from '@/word/layout'
import type { WordCanvasProps } from './canvas-props'

/** What somebody who takes pictures of pages has to know of them. */
export interface PaginationReader {
  /** All pages are laid out and drawn as far as they are asked for. Fails when layout did. */
  isSettled(): boolean
  pages(): readonly LayoutPage[]
}

/** Shared with the one that prints. */
export interface PrintCanvasSurface {
  readonly canvas: WordCanvasProps
  /** Holds the pages while they are there. */
  root: HTMLElement | null
  readPagination?: PaginationReader
}

export interface PrintSurface {
  /** Takes the reader of the canvas inside. Gives the function that takes it back. */
  register(reader: PaginationReader): () => void
}

export const printSurfaceKey: InjectionKey<PrintSurface> = Symbol('word print surface')

/** Pages that leave the editor are drawn without what only helps on the screen. */
export const usePrintSurface = (): PrintSurface | undefined => inject(printSurfaceKey, undefined)
