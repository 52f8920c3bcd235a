import type { TextKey } from '@/ui/base'
import type { ChartRecord, DrawingRecord } from '../../../session'

/** Gives a text of the grid. */
type Translate = (key: TextKey, values?: Record<string, string>) => string

/** What people who don't see a chart, picture or shape hear of it. */
export const chartLabel = ({ type, title, name }: ChartRecord, t: Translate): string =>
  t('xlsx.grid.chartLabel', { type, title: title || name })

export const drawingLabel = ({ name, altText, type }: DrawingRecord, t: Translate): string =>
  t(type === 'image' ? 'xlsx.grid.pictureLabel' : 'xlsx.grid.shapeLabel', {
    name: altText ? `${name}, ${altText}` : name,
  })
