import type { EditorFindSource, FindMatch } from '@/ui/tools'
import type { VsdxAction, VsdxElement } from '../model'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import { textChanges, textOf } from './element-text'

export interface DrawingMatch extends FindMatch {
  readonly pageId: number
  readonly pageName: string
  readonly elementId: string
  readonly text: string
  readonly start: number
  readonly end: number
  /** Texts inside a group are found, and replaced by typing there. */
  readonly isMember: boolean
}

/** Letters around a match in the list of results. */
const AROUND = 24

function* hitsIn(text: string, query: string): Generator<readonly [start: number, end: number]> {
  const pattern = new RegExp(query.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'giu')
  for (const match of text.matchAll(pattern)) if (match[0]) yield [match.index, match.index + match[0].length]
}

export function createDrawingFindSource(
  drawing: DrawingBinding,
  selection: DrawingSelection,
): EditorFindSource<DrawingMatch> {
  function search(query: string): DrawingMatch[] {
    if (!query) return []
    const found: DrawingMatch[] = []
    for (const { id: pageId, name: pageName, elements } of drawing.pages.value) {
      const visit = (element: VsdxElement, top: VsdxElement) => {
        const text = textOf(element)
        for (const [start, end] of hitsIn(text, query)) {
          const id = [pageId, top.id, element.id, start].join(':')
          found.push({ id, pageId, pageName, elementId: top.id, text, start, end, isMember: element !== top })
        }
        if (element.kind === 'shape') element.children?.forEach((child) => visit(child, top))
      }
      for (const element of elements) if (!element.hidden) visit(element, element)
    }
    return found
  }

  /** Several places in one text are replaced at once. */
  function replace(matches: readonly DrawingMatch[], by: string): number {
    const own = matches.filter(({ isMember }) => !isMember)
    const places = new Map<string, DrawingMatch[]>()
    for (const match of own) {
      const place = `${match.pageId}:${match.elementId}`
      places.set(place, [...(places.get(place) ?? []), match])
    }
    const actions = Array.from(places.values(), (here): VsdxAction => {
      const { pageId, elementId, text } = here[0]!
      const element = drawing.pages.value.find(({ id }) => id === pageId)!.elements.find(({ id }) => id === elementId)!
      const next = here.reduceRight((rest, { start, end }) => rest.slice(0, start) + by + rest.slice(end), text)
      return { type: 'element.update', pageId, elementId, changes: textChanges(element, next) }
    })
    return drawing.run(actions) ? own.length : 0
  }

  return {
    async search(query, { limit }) {
      const matches = search(query)
      return { matches: matches.slice(0, limit), total: matches.length }
    },
    describe({ id, pageName, text, start, end }) {
      const from = Math.max(0, start - AROUND)
      const label = `${from > 0 ? '…' : ''}${text.slice(from, end + AROUND)}${text.length > end + AROUND ? '…' : ''}`
      const first = start - from + (from > 0 ? 1 : 0)
      return { id, label, labelRange: [first, first + end - start], description: pageName, icon: 'shape' }
    },
    capability: () => ({ replace: true }),
    reveal({ pageId, elementId }) {
      if (selection.page.value?.id !== pageId) selection.openPage(pageId)
      selection.select([elementId], { single: true })
    },
    replaceOne: (match, replacement) => replace([match], replacement),
    replaceAll: (query, replacement) => replace(search(query), replacement),
    revision: () => drawing.revision.value,
  }
}
