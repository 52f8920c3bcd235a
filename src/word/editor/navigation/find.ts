import { computed, shallowRef, type ComputedRef } from 'vue'
import type { EditorFindSource } from '@/ui/tools'
import type { TextHighlight } from '@/word/canvas'
import {
  type DocxCommand,
  type FindMatch,
  findMatches,
  type FindOptions,
  findParagraph,
  listRefusing,
  lockedSpans,
  placeInPreview,
  type TextRange,
  type WordDocument,
} from '@/word/model'
import { anchoredTexts, runningTexts, type TextBeside } from '@/word/regions'
import type { DocxEditorController } from '../editor-context'
import { paragraphOrder, positionOrder } from '../review/positions'
import { pagesWith } from './running-pages'

export interface DocxMatch extends FindMatch {
  /** The texts that it stands in, the outermost first, where that isn't the body. */
  readonly inside?: readonly TextBeside[]
}

export interface DocxFind {
  readonly findSource: EditorFindSource<DocxMatch>
  readonly findTextHighlights: ComputedRef<readonly TextHighlight[]>
  /** Answers how many were replaced. Boxes, notes, headers and footers stay as they are. */
  replaceInBody(query: string, replacement: string, options?: FindOptions): number
}

/** A choice stays where its list doesn't offer the other one. */
function staysChosen(document: WordDocument, { blockId, start: from, end: to }: FindMatch, text: string): boolean {
  const paragraph = findParagraph(document, blockId)
  return paragraph !== undefined && listRefusing(document, paragraph, { from, to, text }) !== undefined
}

interface ReplacedPlace {
  readonly range: TextRange
  /** The caret stays where it is. */
  readonly keepsSelection?: boolean
}

/** More words in a shared document are replaced wherever they stand by the time, which takes less to send. */
const MOST_PLACES = 500

/** Lists are made of the text, and stay until they are updated. Locked text stays too. */
const replaceable = (document: WordDocument, matches: readonly FindMatch[], replacement: string) =>
  matches.filter((match) => {
    const { blockId, start, end } = match
    const paragraph = findParagraph(document, blockId)
    if (!paragraph || paragraph.generatedList || staysChosen(document, match, replacement)) return false
    return !lockedSpans(document.contentControls, paragraph).some((span) => start < span.end && end > span.start)
  })

/** What comes in looks like what it replaces. */
function replacing(query: string, replacement: string, options: FindOptions, place?: ReplacedPlace): DocxCommand {
  const type = 'text.replaceAll'
  const scope = place && { scope: place }
  // Queries of spaces alone are taken for none, but people do make one space of two.
  if (query.trim() !== '') return { type, query, replacement, options, ...scope }
  return {
    type,
    query: `(?:${query})`,
    replacement: replacement.replaceAll('$', '$$$$'),
    options: { ...options, useRegExp: true },
    ...scope,
  }
}

/** Other words in one place, which belong to what the old ones did. */
export const replacingMatch = (
  { blockId, start, end, text }: Pick<FindMatch, 'blockId' | 'start' | 'end' | 'text'>,
  replacement: string,
  more?: Omit<ReplacedPlace, 'range'>,
): DocxCommand =>
  replacing(
    text,
    replacement,
    { matchCase: true },
    { range: { anchor: { blockId, offset: start }, focus: { blockId, offset: end } }, ...more },
  )

function matchesIn(texts: readonly TextBeside[], query: string, around: readonly TextBeside[] = []): DocxMatch[] {
  return texts.flatMap((text) => {
    const inside = [...around, text]
    const own = findMatches(text.document, query).matches.map((match) => ({ ...match, inside }))
    return [...own, ...matchesIn(anchoredTexts(text.document), query, inside)]
  })
}

/** Notes and boxes are read where they belong to the text, headers and footers behind it. */
function inReadingOrder(document: WordDocument, body: readonly FindMatch[], beside: readonly DocxMatch[]) {
  if (beside.length === 0) return body
  const compare = positionOrder(paragraphOrder(document))
  const placeOf = ({ inside, blockId, start }: DocxMatch) => (inside ? inside[0]!.at : { blockId, offset: start })
  return [...body, ...beside].toSorted((one, other) => compare(placeOf(one), placeOf(other)))
}

export function useDocxFind(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'controller'
    | 'readonlySurface'
    | 'revealText'
    | 'revealRange'
    | 'setEditorSelection'
    | 'applyChanges'
    | 'laidOutDocument'
    | 'editorFileName'
    | 'i18n'
    | 'reviewUser'
    | 'trackingEnabled'
    | 'isAboveWindow'
  >,
): DocxFind {
  const matches = shallowRef<readonly DocxMatch[]>([])
  const activeId = shallowRef('')

  function pageOf(text: TextBeside) {
    const { document } = editor.snapshot.value
    const layout = { document, pages: editor.laidOutDocument.value?.pages ?? [] }
    return pagesWith(text, layout, { fileName: editor.editorFileName.value, locale: editor.i18n.value.region })[0]
  }
  function rangeOf({ inside, blockId, start, end }: DocxMatch): TextRange {
    const page = inside && pageOf(inside[0]!)
    const [anchor, focus] = [start, end].map((offset) => {
      const place = { blockId, offset }
      return inside?.at(-1)!.drawnAt(place, page) ?? place
    }) as [TextRange['anchor'], TextRange['focus']]
    return { anchor, focus }
  }

  const textsBeside = () => {
    const { document } = editor.snapshot.value
    return [...anchoredTexts(document), ...runningTexts(document)]
  }
  /** What the document around some texts takes to have other words in them. */
  function replaceBeside(
    texts: readonly TextBeside[],
    chosen: (document: WordDocument) => readonly FindMatch[],
    replacement: string,
  ) {
    const places: string[] = []
    const isTracked = editor.trackingEnabled.value
    const { id: actorId, name: actorName } = editor.reviewUser.value
    const commands = texts.flatMap((text): readonly DocxCommand[] => {
      const found = replaceable(text.document, chosen(text.document), replacement)
      const inner = replaceBeside(anchoredTexts(text.document), chosen, replacement)
      places.push(...found.map(({ id }) => id), ...inner.places)
      const edits = [...found.toReversed().map((match) => replacingMatch(match, replacement)), ...inner.commands]
      if (edits.length === 0) return []
      let document = { ...text.document, trackChanges: isTracked }
      // A note that is written anew has one mark for all that differs: each word comes by itself.
      const steps = isTracked && !text.isBox ? edits.map((edit) => [edit]) : [edits]
      return steps.flatMap((step) => {
        const siteId = crypto.randomUUID().slice(0, 8)
        document = editor.controller.rehearse(document, step, { actorId, actorName, siteId })
        return text.handOver(document)
      })
    })
    return { places, commands }
  }
  const apply = (commands: readonly DocxCommand[], count: number) =>
    count > 0 && editor.applyChanges(commands, { source: 'user' }) ? count : 0

  function replaceAll(query: string, replacement: string, texts: readonly TextBeside[], options: FindOptions = {}) {
    const { document } = editor.snapshot.value
    const found = replaceable(document, editor.controller.findMatches(query, options).matches, replacement)
    const { length } = found
    // What others write meanwhile wasn't among them.
    const areNamed = editor.controller.collaboration.isShared && length <= MOST_PLACES && !options.useRegExp
    const named = found.toReversed().map((match) => replacingMatch(match, replacement, { keepsSelection: true }))
    const beside = replaceBeside(texts, (one) => findMatches(one, query).matches, replacement)
    const body = areNamed ? named : length > 0 ? [replacing(query, replacement, options)] : []
    return apply([...body, ...beside.commands], length + new Set(beside.places).size)
  }

  const findSource: EditorFindSource<DocxMatch> = {
    capability: () => ({ replace: !editor.readonlySurface.value }),
    revision: () => editor.snapshot.value.document,
    async search(query, { limit }) {
      const { document } = editor.snapshot.value
      const body = editor.controller.findMatches(query, {}, limit)
      // Headers that several sections have are read once.
      const beside = [...new Map(matchesIn(textsBeside(), query).map((match) => [match.id, match])).values()]
      const matches = inReadingOrder(document, body.matches, beside).slice(0, limit)
      return { matches, total: body.total + beside.length }
    },
    describe(match) {
      const start = placeInPreview(match)
      return { id: match.id, label: match.preview, labelRange: [start, start + match.text.length] }
    },
    nearest: (found) =>
      found.find(({ inside, blockId }) => !editor.isAboveWindow(inside ? inside[0]!.at?.blockId : blockId)),
    reveal(match) {
      const { inside, blockId, start, end } = match
      if (!inside) return editor.revealText(blockId, start, end)
      // Words beside the body can't be selected from here: the caret goes where they belong.
      const page = pageOf(inside[0]!)
      const near = inside[0]!.at ?? (page?.blockId === undefined ? undefined : { blockId: page.blockId, offset: 0 })
      if (!near) return undefined
      editor.setEditorSelection({ anchor: near, focus: near })
      return editor.revealRange(rangeOf(match), near.blockId)
    },
    highlight(found, id) {
      matches.value = found
      activeId.value = id
    },
    replaceOne(match, replacement) {
      if (!match.inside) {
        const count = staysChosen(editor.snapshot.value.document, match, replacement) ? 0 : 1
        return apply([replacingMatch(match, replacement)], count)
      }
      const isMeant = ({ id }: FindMatch) => id === match.id
      const chosen = (one: WordDocument) => findMatches(one, match.text, { matchCase: true }).matches.filter(isMeant)
      const { commands, places } = replaceBeside(textsBeside(), chosen, replacement)
      return apply(commands, new Set(places).size)
    },
    replaceAll: (query, replacement) => replaceAll(query, replacement, textsBeside()),
  }

  return {
    findSource,
    findTextHighlights: computed(() =>
      matches.value.map((match) => {
        const { anchor, focus } = rangeOf(match)
        const { blockId, offset: start } = anchor
        return { blockId, start, end: focus.offset, kind: 'find', active: match.id === activeId.value }
      }),
    ),
    replaceInBody: (query, replacement, options) => (query ? replaceAll(query, replacement, [], options) : 0),
  }
}
