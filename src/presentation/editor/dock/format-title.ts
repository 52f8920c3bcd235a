/*
 * Reduces what is selected to one word for the format pane and a count. Chosen elements win over
 * slides, which count only when no element is selected.
 */
import type { PptxElement } from '../../model'
import { groupOf, type DeckSelection } from '../deck-selection'

type Kind = 'text' | 'media' | 'picture' | 'table' | 'chart' | 'shape'
export type FormatContext = Kind | 'slide' | 'slides' | 'group' | 'selection'

const KINDS: Readonly<Partial<Record<PptxElement['type'], Kind>>> = {
  text: 'text',
  media: 'media',
  image: 'picture',
  table: 'table',
  chart: 'chart',
}

/** What the format pane is about, and of how many. */
export function formatContext(selection: Pick<DeckSelection, 'elements' | 'slideIds'>): {
  readonly context: FormatContext
  readonly count: number
} {
  const { value: elements } = selection.elements
  const { length: slides } = selection.slideIds.value
  if (!elements.length) return { context: slides > 1 ? 'slides' : 'slide', count: slides }
  // Elements outside of a group share `undefined`, so without that check two loose shapes would
  // pass for one group.
  const [group] = elements.map(groupOf)
  const { length: count } = elements
  if (count > 1 && group !== undefined && elements.every((one) => groupOf(one) === group)) {
    return { context: 'group', count }
  }
  // A shape with words in it is a shape still.
  const kinds = new Set(elements.map((one) => (isShape(one) ? 'shape' : (KINDS[one.type] ?? 'shape'))))
  // Two pictures give `picture` and 2; a picture and a table give `selection` and 2. An unlisted
  // type counts as a shape.
  return { context: kinds.size === 1 ? [...kinds][0]! : 'selection', count }
}

const isShape = (element: PptxElement) => element.type === 'text' && !element.isTextBox && !element.placeholder
