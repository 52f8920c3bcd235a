/*
 * Sets up the shared page view for PDF pages, with their scale, zoom limits and frame selector.
 */
import type { Ref, ShallowRef } from 'vue'
import { usePageView as useView } from '@/ui/tools'
import { maxPdfZoom, minPdfZoom, type PageSize, pixelsPerPoint } from './page-size'

export const usePageView = (
  viewport: Readonly<ShallowRef<HTMLElement | null>>,
  sizes: Readonly<Ref<readonly PageSize[]>>,
) =>
  useView(viewport, sizes, {
    pixelsPerUnit: pixelsPerPoint,
    minZoom: minPdfZoom,
    maxZoom: maxPdfZoom,
    frames: '.qrn-kit-pdf-viewer__page-frame',
    // A missing or unreadable property parses to NaN and counts as 0; "24px" gives 24.
    reserved: ({ style }) => Number.parseFloat(style.getPropertyValue('--qrn-kit-pdf-comment-reserve')) || 0,
  })
