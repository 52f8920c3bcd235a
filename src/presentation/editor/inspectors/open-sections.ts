import { reactive } from 'vue'
import type { FormatContext } from '../dock/format-title'

const SLIDE = ['slide', 'transition']
const SHAPE = ['style', 'fill']
/** What of the format pane stands open at first, by what is selected. */
const OPEN: Readonly<Record<FormatContext, readonly string[]>> = {
  slide: SLIDE,
  slides: SLIDE,
  shape: SHAPE,
  group: SHAPE,
  selection: ['selection'],
  text: ['text'],
  picture: ['picture', 'style'],
  media: ['media'],
  table: ['table'],
  chart: ['chart'],
}

/** What people opened or closed, for other selections of that kind too. */
const chosen = reactive(new Map<string, boolean>())

export const isSectionOpen = (context: FormatContext, name: string, isNeeded = false): boolean =>
  chosen.get(`${context} ${name}`) ?? (isNeeded || OPEN[context].includes(name))

export const setSectionOpen = (context: FormatContext, name: string, isOpen: boolean): void =>
  void chosen.set(`${context} ${name}`, isOpen)
