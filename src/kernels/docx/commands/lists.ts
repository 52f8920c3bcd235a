import { KernelFailure } from '@/kernels/frame'
import {
  adoptedList,
  builtInNumberingDefinition,
  type ClipboardFragment,
  type DocxCommand,
  type FormatRun,
  formatRuns,
  headingLevelOf,
  isEmptyInlines,
  type NumberingDefinition,
  type NumberingLevel,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphsOf,
  type Patch,
  resolveStyle,
  stableStringify,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { type ListDefinition, ListSheet } from '../lists/labels'
import { takenLists } from '../lists/taken-lists'
import { listFormat } from '../read/numbering'
import { changeProperties } from '../track/properties'
import type { CommandFamily } from './family'

type ListType = NonNullable<ParagraphFormat['listType']>

const definitionsOf = (edit: DocumentEdit): readonly ListDefinition[] => edit.get('numberingDefinitions')

function definitionOf(edit: DocumentEdit, id: string | undefined): ListDefinition {
  const definition = definitionsOf(edit).find((one) => one.id === id)
  if (!definition) throw new KernelFailure('NotFound', `List ${id} not found.`)
  return definition
}

/** Numbers of lists in the package count on from the highest. */
function nextListId(edit: DocumentEdit): string {
  return String(1 + takenLists(edit).reduce((highest, { id }) => Math.max(highest, Number(id) || 0), 0))
}

function addDefinition(edit: DocumentEdit, definition: Omit<ListDefinition, 'id'>): ListDefinition {
  const added: ListDefinition = { ...definition, id: nextListId(edit) }
  edit.set('numberingDefinitions', [...definitionsOf(edit), added])
  edit.affected.add(`numbering:${added.id}`)
  return added
}

/** A paragraph bound to a list and level, with the indents that the level gives. */
export function bindToList(
  edit: DocumentEdit,
  paragraph: ParagraphBlock,
  listId: string | undefined,
  level = 0,
): ParagraphBlock {
  const definition = listId === undefined ? bindingOf(edit, paragraph)?.definition : definitionOf(edit, listId)
  if (!definition) return paragraph
  const listLevel = Math.max(0, Math.min(8, level))
  const {
    leftIndentPt: _,
    firstLineIndentPt: __,
    __leftIndentChars,
    __firstLineIndentChars,
    ...format
  } = paragraph.format
  const { __unprintedListLayout: ___, ...rest } = paragraph
  // Characters that the style indents by would win over the list's own indent.
  const styleFormat = resolveStyle(edit.get('styles'), paragraph.styleId)?.paragraphFormat
  const own = { ...format, ...(styleFormat?.__firstLineIndentChars && { __firstLineIndentChars: 0 }) }
  return { ...rest, listId: definition.id, listLevel, format: { ...own, ...listFormat(definition, listLevel) } }
}

const LIST_INDENTS = ['leftIndentPt', 'firstLineIndentPt'] as const

/** A patch by which a list item that loses its own indents has those of its list. */
export function withListIndents(
  edit: DocumentEdit,
  { listId, listLevel = 0 }: ParagraphBlock,
  patch: Patch<ParagraphFormat>,
): Patch<ParagraphFormat> {
  const cleared = LIST_INDENTS.filter((key) => patch[key] === null)
  if (listId === undefined || cleared.length === 0) return patch
  const given = listFormat(
    definitionsOf(edit).find(({ id }) => id === listId),
    listLevel,
  )
  return { ...patch, ...Object.fromEntries(cleared.map((key) => [key, given[key] ?? null])) }
}

/** A paragraph that no list counts. Where its style has one, it says so itself. */
export function leaveList(edit: DocumentEdit, paragraph: ParagraphBlock): ParagraphBlock {
  const { listId: _, listLevel: __, numbering: ___, __unprintedListLayout: ____, ...rest } = paragraph
  const { listType: _____, listLevel: ______, leftIndentPt: _l, firstLineIndentPt: _f, ...format } = paragraph.format
  const plain: ParagraphBlock = { ...rest, format }
  const isBound = bindingOf(edit, plain) !== undefined
  return isBound ? { ...plain, format: { ...format, listLevel: 0 } } : plain
}

/**
 * Binds the styles that a list's levels name to them, so that all their paragraphs are numbered, here and in other programs.
 * `before` are the levels that the list had.
 */
function linkStyles(edit: DocumentEdit, list: ListDefinition, before: readonly NumberingLevel[] = []): void {
  const levelsByStyle = (levels: readonly NumberingLevel[]) =>
    new Map(levels.flatMap(({ style, level }) => (style === undefined ? [] : [[style, level] as const])))
  const [levels, left] = [levelsByStyle(list.levels), levelsByStyle(before)]
  const indentsOf = (definition: ListDefinition | undefined, level = 0): ParagraphFormat => {
    const { listType: _, listLevel: __, ...indents } = listFormat(definition, level)
    return indents
  }
  const next = edit.get('styles').map((style): WordStyle => {
    const level = levels.get(style.id)
    const isBound = style.listId === list.id
    const isSame = isBound && style.listLevel === level
    if (level === undefined ? !(isBound && left.has(style.id)) : isSame && before.length === 0) return style
    const { listId, listLevel, paragraphFormat = {}, ...rest } = style
    const was =
      isBound && before.length > 0 ? { ...list, levels: before } : definitionsOf(edit).find(({ id }) => id === listId)
    const old = indentsOf(was, listLevel)
    const own = Object.fromEntries(Object.entries(paragraphFormat).filter(([key, value]) => old[key] !== value))
    edit.affected.add(style.id)
    if (level === undefined) return { ...rest, paragraphFormat: own }
    // The list places its text and numbers: an indent that the style had before would push them aside.
    const indents = indentsOf(list, level)
    const format = isSame ? { ...indents, ...own } : { ...own, ...indents }
    return { ...rest, paragraphFormat: format, listId: list.id, listLevel: level }
  })
  if (next.some((style, index) => style !== edit.get('styles')[index])) edit.set('styles', next)
}

/**
 * Headings of another document bring their numbers along to one that has none of their styles in use yet: these styles are
 * bound to the list then. `joining` are the blocks whose words come into a text that stands here.
 */
export function numberUnusedStyles(
  edit: DocumentEdit,
  { blocks, styles: there = [], numberingDefinitions = [] }: ClipboardFragment,
  joining: ReadonlySet<string>,
): void {
  const coming = new Set(
    paragraphsOf({ blocks }).flatMap(({ id, listId, styleId = 'Normal' }) =>
      listId !== undefined || joining.has(id) ? [] : [styleId],
    ),
  )
  const lists = numberingDefinitions.filter((list) =>
    there.some(({ id, listId }) => listId === list.id && coming.has(id)),
  )
  if (lists.length === 0) return
  const used = new Set(paragraphsOf(edit.document).map(({ styleId = 'Normal' }) => styleId))
  for (const list of lists) {
    const here = edit.get('styles').filter(({ id }) => list.levels.some(({ style }) => style === id))
    if (here.length === 0 || here.some(({ id, listId }) => listId !== undefined || used.has(id))) continue
    const added = adoptedList(takenLists(edit), list, new Map())
    edit.set('numberingDefinitions', [...definitionsOf(edit), added])
    edit.affected.add(`numbering:${added.id}`)
    linkStyles(edit, added)
  }
}

/** A paragraph that is in the list of its style, and in none of its own. */
function followStyle(paragraph: ParagraphBlock): ParagraphBlock {
  const { listId: _, listLevel: __, numbering: ___, __unprintedListLayout: ____, ...rest } = paragraph
  const { listType: _____, listLevel: ______, leftIndentPt: _l, firstLineIndentPt: _f, ...format } = paragraph.format
  return { ...rest, format }
}

const bindingOf = (edit: DocumentEdit, paragraph: ParagraphBlock) =>
  new ListSheet(definitionsOf(edit), edit.get('styles')).binding(paragraph)

const kinds: Readonly<Record<ListType, NumberingDefinition['kind']>> = {
  bullet: 'bullet',
  decimal: 'numbering',
  multilevel: 'multilevel',
}

/** The nearest list before a paragraph that fits. */
function listBefore(edit: DocumentEdit, blockId: string, fits: (definition: ListDefinition) => boolean) {
  const list = edit.listOf(blockId)
  for (let index = list.findIndex((block) => block.id === blockId) - 1; index >= 0; index--) {
    const block = list[index]!
    const binding = block.type === 'paragraph' ? bindingOf(edit, block) : undefined
    if (binding && fits(binding.definition)) return binding
  }
  return undefined
}

export function blockAbove(edit: DocumentEdit, blockId: string): WordBlock | undefined {
  const list = edit.listOf(blockId)
  return list[list.findIndex((block) => block.id === blockId) - 1]
}

/** The block above some paragraphs, or the one right below them if only that is in a list of the type. */
export function listBeside(
  edit: DocumentEdit,
  blockIds: readonly string[],
  listType: ListType | null | undefined,
): WordBlock | undefined {
  const above = blockAbove(edit, blockIds[0]!)
  if (!listType) return above
  const list = edit.listOf(blockIds.at(-1)!)
  const below = list[list.findIndex(({ id }) => id === blockIds.at(-1)) + 1]
  const isInList = (block: WordBlock | undefined) =>
    block?.type === 'paragraph' && bindingOf(edit, block)?.definition.kind === kinds[listType]
  return !isInList(above) && isInList(below) ? below : above
}

/** Binds to the list of the block above if that has the type, else to a new one. */
export function joinListOfType(
  edit: DocumentEdit,
  paragraph: ParagraphBlock,
  listType: ListType,
  above: WordBlock | undefined,
): ParagraphBlock {
  const kind = kinds[listType]
  const before = above?.type === 'paragraph' ? bindingOf(edit, above) : undefined
  if (before?.definition.kind === kind) return bindToList(edit, paragraph, before.definition.id, before.level.level)
  return bindToList(edit, paragraph, newListOfKind(edit, kind), paragraph.listLevel ?? 0)
}

/** A new list in the usual look of its kind; gives its number. */
export function newListOfKind(edit: DocumentEdit, kind: NumberingDefinition['kind']): string {
  const names = { bullet: 'Standard bullets', numbering: 'Standard numbering', multilevel: 'Outline numbering' }
  const { id: _, ...definition } = builtInNumberingDefinition('', kind, names[kind], 'document')
  return addDefinition(edit, { ...definition, abstractId: nextAbstractId(edit), modified: true }).id
}

/** What a paragraph from elsewhere says of its list. */
export interface GivenList {
  readonly kind?: 'bullet' | 'numbering'
  readonly level?: number
  readonly format?: string
  readonly levelText?: string
  readonly markerFontFamily?: string
  readonly start?: number
  /** The paragraph's own number, for where a new list begins with it. */
  readonly number?: number
}

/**
 * Binds neighbours that come with lists of their own to new ones. Where a level looks different or leaps to a number,
 * another list begins.
 */
export function withGivenLists<Block extends WordBlock>(
  edit: DocumentEdit,
  paragraphs: readonly { readonly block: Block; readonly list?: GivenList }[],
): Block[] {
  let levels = new Map<number, GivenList>()
  let last = new Map<number, number | undefined>()
  let members: number[] = []
  const out = paragraphs.map(({ block }) => block)
  const finish = () => {
    if (members.length > 0) {
      const first = levelOf(paragraphs[members[0]!]!.list!)
      const kind = levels.values().next().value?.kind === 'numbering' ? 'numbering' : 'bullet'
      const { id: _, ...definition } = builtInNumberingDefinition('', kind, 'Pasted list', 'document')
      const added = addDefinition(edit, {
        ...definition,
        abstractId: nextAbstractId(edit),
        modified: true,
        levels: definition.levels.map((level) => {
          const made = givenLevel(level, levels.get(level.level))
          // An item further in counts as the first one of the levels around it.
          return level.level < first && levels.has(level.level) ? { ...made, start: Math.max(0, made.start - 1) } : made
        }),
      })
      for (const at of members) {
        const paragraph = withMarkerLikeText(out[at] as ParagraphBlock)
        out[at] = bindToList(edit, paragraph, added.id, levelOf(paragraphs[at]!.list!)) as Block
      }
    }
    levels = new Map()
    last = new Map()
    members = []
  }
  for (const [index, { list }] of paragraphs.entries()) {
    if (!list) {
      finish()
      continue
    }
    const level = levelOf(list)
    const known = levels.get(level)
    const before = last.get(level)
    const isLeap = list.start !== undefined && before !== undefined && list.start !== before + 1
    const isOther =
      known && (known.kind !== list.kind || known.format !== list.format || known.levelText !== list.levelText)
    if (isOther || isLeap) finish()
    if (!levels.has(level)) levels.set(level, list)
    last.set(level, list.number)
    members.push(index)
  }
  finish()
  return out
}

/** Numbers and bullets look as most letters behind them, which bring a look from elsewhere. */
function withMarkerLikeText(paragraph: ParagraphBlock): ParagraphBlock {
  const length = ({ start, end }: FormatRun) => end - start
  const [longest] = formatRuns(paragraph.children).toSorted((a, b) => length(b) - length(a))
  const { fontFamily, fontSizePt, color } = longest?.format ?? {}
  const look = {
    ...(fontFamily !== undefined && { fontFamily }),
    ...(fontSizePt !== undefined && { fontSizePt }),
    ...(color !== undefined && { color }),
  }
  const isUsual = paragraph.__paragraphMarkFormat !== undefined || Object.keys(look).length === 0
  return isUsual ? paragraph : { ...paragraph, __paragraphMarkFormat: look }
}

/** A paragraph that was pasted with the look of its list elsewhere. */
type PastedParagraph = ParagraphBlock & { readonly __pastedList?: GivenList }

/** An item of a list elsewhere, with how far in it stood there. */
interface CopiedItem<Block> {
  readonly block: Block
  readonly level: number | undefined
  readonly isNumbered?: boolean | undefined
}

/**
 * Items of a list from elsewhere that come into the words of an item, `blockId`: the first and last take its mark, so the
 * others do, too. In an empty item they go on with its list if both have numbers, or both bullets. Nothing at any other
 * place, and where some are no items, which have no level.
 */
export function withItemsJoined<Block extends WordBlock>(
  edit: DocumentEdit,
  items: readonly CopiedItem<Block>[],
  blockId: string,
): Block[] | undefined {
  const item = edit.paragraph(blockId)
  const around = bindingOf(edit, item)
  if (!around || headingLevelOf(edit.document, item) !== undefined) return undefined
  const isAlike = ({ isNumbered }: CopiedItem<Block>) => isNumbered === (around.level.format !== 'bullet')
  const isJoined = !isEmptyInlines(item.children) || items.every(isAlike)
  if (!isJoined || items.some(({ level }) => level === undefined)) return undefined
  const deeper = around.level.level - items[0]!.level!
  return items.map(({ block, level }) => {
    const { __pastedList: _, ...paragraph } = block as PastedParagraph
    return bindToList(edit, paragraph, around.definition.id, level! + deeper) as WordBlock as Block
  })
}

/** How far in an item of a list stood where it was copied. */
export function copiedLevel(block: WordBlock): number | undefined {
  const { __pastedList: list, listId, listLevel = 0 } = block as PastedParagraph
  return list ? levelOf(list) : listId === undefined ? undefined : listLevel
}

/** Pasted blocks with lists of this document, and without styles that it doesn't have. */
export function withPastedLists(edit: DocumentEdit, blocks: readonly WordBlock[]): WordBlock[] {
  const styles = new Set(edit.get('styles').map(({ id }) => id))
  const adopt = (all: readonly WordBlock[]): WordBlock[] =>
    withGivenLists(
      edit,
      all.map((block): { block: WordBlock; list?: GivenList } => {
        if (block.type === 'table') {
          const rows = block.rows.map((row) => ({
            ...row,
            cells: row.cells.map((cell) => ({ ...cell, blocks: adopt(cell.blocks) })),
          }))
          return { block: { ...block, rows } }
        }
        if (block.type !== 'paragraph') return { block }
        const { __pastedList: list, styleId, ...rest } = block as PastedParagraph
        const isKnown = styleId !== undefined && styles.has(styleId)
        return { block: { ...rest, ...(isKnown && { styleId }) }, ...(list && { list }) }
      }),
    )
  return adopt(blocks)
}

export const levelOf = ({ level = 0 }: GivenList): number => Math.max(0, Math.min(8, Math.floor(Number(level)) || 0))

function givenLevel(level: NumberingLevel, given: GivenList | undefined): NumberingLevel {
  if (!given) return level
  const isBullet = given.kind !== 'numbering'
  const usual = builtInNumberingDefinition('', isBullet ? 'bullet' : 'numbering', '').levels[level.level]!
  const { markerFontFamily: _, ...rest } = usual
  const font =
    given.markerFontFamily ?? (isBullet && given.levelText === undefined ? usual.markerFontFamily : undefined)
  return {
    ...rest,
    start: given.start ?? given.number ?? 1,
    format: isBullet ? 'bullet' : (given.format ?? 'decimal'),
    levelText: given.levelText ?? usual.levelText,
    // Without a bullet, the text begins in its place.
    ...(given.levelText === '' && { suffix: 'nothing' }),
    ...(font !== undefined && { markerFontFamily: font }),
  }
}

function nextAbstractId(edit: DocumentEdit): string {
  const highest = definitionsOf(edit).reduce((most, one) => Math.max(most, Number(one.abstractId ?? one.id) || 0), -1)
  return String(highest + 1)
}

const levelsKey = (levels: readonly NumberingLevel[]) => stableStringify(levels)

/**
 * The list that a definition stands for: one of the document's, or a new one made after it. With a first number it is
 * always a new one.
 */
function adopt(
  edit: DocumentEdit,
  definition: NumberingDefinition,
  blockId: string,
  { startAt, level = 0 }: Pick<DocxCommand<'paragraph.list'>, 'startAt' | 'level'>,
): ListDefinition {
  if (startAt === undefined) {
    const before = listBefore(edit, blockId, () => true)?.definition
    if (before && levelsKey(before.levels) === levelsKey(definition.levels)) return before
    const known = definitionsOf(edit).find((one) => one.id === definition.id)
    if (known && levelsKey(known.levels) === levelsKey(definition.levels)) return known
  }
  const { id: _, ...rest } = definition
  return addDefinition(edit, {
    ...rest,
    ...(startAt !== undefined && {
      levels: definition.levels.map((one) => (one.level === level ? { ...one, start: startAt } : one)),
      __startOverrides: { [level]: startAt },
    }),
    abstractId: nextAbstractId(edit),
    source: 'document',
    builtIn: false,
    modified: true,
  })
}

/** From a paragraph on, all of its list, in order. */
function restOfList(edit: DocumentEdit, blockId: string, listId: string): ParagraphBlock[] {
  const paragraphs = paragraphsOf(edit.document)
  const from = paragraphs.findIndex((one) => one.id === blockId)
  return paragraphs.slice(from).filter((one) => one.listId === listId)
}

/**
 * Numbered lists of this document that were copied as a whole count anew at another place, `blockId`. Beside their own list
 * they go on with it, and so do some of its items. At an item of another numbered list they join that.
 */
export function withListsAnew(edit: DocumentEdit, blocks: readonly WordBlock[], blockId: string): readonly WordBlock[] {
  const listIdOf = (block: WordBlock | undefined) => (block?.type === 'paragraph' ? block.listId : undefined)
  const around = edit.listOf(blockId)
  const index = around.findIndex(({ id }) => id === blockId)
  const beside = new Set(around.slice(Math.max(0, index - 1), index + 2).map(listIdOf))
  const isNumbered = (listId: string | undefined) =>
    definitionsOf(edit).some(({ id, kind }) => id === listId && kind === 'numbering')
  const joined = listIdOf(around[index])
  if (isNumbered(joined)) {
    return blocks.map((block) =>
      block.type === 'paragraph' && !beside.has(block.listId) && isNumbered(block.listId)
        ? bindToList(edit, block, joined, block.listLevel)
        : block,
    )
  }
  const added = new Map<string | undefined, string>()
  for (const listId of new Set(blocks.map(listIdOf))) {
    const definition = definitionsOf(edit).find(({ id }) => id === listId)
    if (definition?.kind !== 'numbering' || beside.has(listId)) continue
    const isOfList = (block: WordBlock) => listIdOf(block) === listId
    const count = paragraphsOf(edit.document).filter(isOfList).length
    const items = blocks.filter(isOfList) as readonly ParagraphBlock[]
    if (count === 0 || items.length < count) continue
    const { id: _, ...rest } = definition
    // Within items of another list, one may begin farther in.
    const outermost = Math.min(...items.map(({ listLevel = 0 }) => listLevel))
    const start = definition.levels.find(({ level }) => level === outermost)?.start ?? 1
    const __startOverrides = { ...definition.__startOverrides, [outermost]: start }
    added.set(listId, addDefinition(edit, { ...rest, __startOverrides, modified: true }).id)
  }
  return blocks.map((block) => {
    const listId = added.get(listIdOf(block))
    return listId === undefined ? block : { ...(block as ParagraphBlock), listId }
  })
}

function startList(edit: DocumentEdit, blockId: string, startAt: number | undefined): void {
  const paragraph = edit.paragraph(blockId)
  const binding = bindingOf(edit, paragraph)
  if (!binding) throw new KernelFailure('InvalidArgument', 'The paragraph belongs to no list.')
  const { definition, level } = binding
  const start = startAt ?? level.start
  const { id: _, ...rest } = definition
  const added = addDefinition(edit, {
    ...rest,
    levels: definition.levels.map((one) => (one.level === level.level ? { ...one, start } : one)),
    __startOverrides: { ...definition.__startOverrides, [level.level]: start },
    modified: true,
  })
  const followers = paragraph.listId === undefined ? [paragraph] : restOfList(edit, blockId, definition.id)
  for (const one of followers) {
    const listLevel = one.listLevel ?? level.level
    // In the list of its style, a paragraph doesn't say what the list gives.
    const format = one.listId === undefined ? { ...listFormat(added, listLevel), ...one.format } : one.format
    changeProperties(edit, { ...one, listId: added.id, listLevel, format })
  }
}

/** Numbered one by one, headings stand to each other as their styles do: 1, 1.1, 1.2, 2. */
function headingLevel({ document }: DocumentEdit, paragraph: ParagraphBlock, list: ListDefinition): number {
  const own = list.kind === 'multilevel' ? headingLevelOf(document, paragraph) : undefined
  if (own === undefined) return 0
  const paragraphs = paragraphsOf(document)
  const before = paragraphs
    .slice(
      0,
      paragraphs.findIndex(({ id }) => id === paragraph.id),
    )
    .findLast((one) => one.listId === list.id && headingLevelOf(document, one) !== undefined)
  return before ? (before.listLevel ?? 0) + own - headingLevelOf(document, before)! : 0
}

type Handler = (edit: DocumentEdit, blockId: string, command: DocxCommand<'paragraph.list'>) => void

const shift =
  (step: number): Handler =>
  (edit, blockId) => {
    const paragraph = edit.paragraph(blockId)
    const binding = bindingOf(edit, paragraph)
    if (!binding) return
    const { definition, level } = binding
    const next = definition.levels.find((one) => one.level === level.level + step)
    // Older lists have a single level: their items only move.
    if (!next && definition.levels.length === 1) {
      const leftIndentPt = Math.max(0, (paragraph.format.leftIndentPt ?? level.leftIndentPt ?? 0) + 36 * step)
      return changeProperties(edit, { ...paragraph, format: { ...paragraph.format, leftIndentPt } })
    }
    const hasStyle = level.style !== undefined && level.style === paragraph.styleId
    const styleId = hasStyle && edit.get('styles').some(({ id }) => id === next?.style) ? next!.style! : undefined
    // A heading becomes one of the level's own style.
    if (styleId !== undefined) return changeProperties(edit, { ...followStyle(paragraph), styleId })
    changeProperties(edit, bindToList(edit, paragraph, definition.id, level.level + step))
  }

const actions: Readonly<Record<DocxCommand<'paragraph.list'>['action'], Handler>> = {
  apply(edit, blockId, { listId, definition, level, startAt }) {
    const paragraph = edit.paragraph(blockId)
    const known = listId === undefined ? undefined : definitionsOf(edit).find((one) => one.id === listId)
    const target = known ?? (definition && adopt(edit, definition, blockId, { startAt, level }))
    if (!target) throw new KernelFailure('NotFound', `List ${listId ?? ''} not found.`)
    if (definition) linkStyles(edit, target)
    const isOfStyle = level === undefined && target.levels.some(({ style }) => style && style === paragraph.styleId)
    const isLinked =
      isOfStyle && edit.get('styles').some((one) => one.id === paragraph.styleId && one.listId === target.id)
    if (isLinked) return changeProperties(edit, followStyle(paragraph))
    changeProperties(
      edit,
      bindToList(edit, paragraph, target.id, level ?? paragraph.listLevel ?? headingLevel(edit, paragraph, target)),
    )
  },
  promote: shift(-1),
  demote: shift(1),
  continue(edit, blockId) {
    const paragraph = edit.paragraph(blockId)
    const own = bindingOf(edit, paragraph)
    const isOther = ({ id }: ListDefinition) => id !== own?.definition.id
    const kind = own?.definition.kind
    const before =
      listBefore(edit, blockId, (one) => !kind || (one.kind === kind && isOther(one))) ??
      // Clauses with numbers of several levels are continued by a plain number, too.
      listBefore(edit, blockId, (one) => kind !== 'bullet' && one.kind !== 'bullet' && isOther(one))
    if (!before) return
    const followers = own && paragraph.listId !== undefined ? restOfList(edit, blockId, own.definition.id) : [paragraph]
    for (const one of followers) changeProperties(edit, bindToList(edit, one, before.definition.id, one.listLevel ?? 0))
  },
  restart: (edit, blockId, { startAt = 1 }) => startList(edit, blockId, startAt),
  startNew: (edit, blockId, { startAt }) => startList(edit, blockId, startAt),
  updateDefinition(edit, blockId, { definition }) {
    const binding = bindingOf(edit, edit.paragraph(blockId))
    if (!binding || !definition) throw new KernelFailure('InvalidArgument', 'There is no list to change.')
    const { id } = binding.definition
    if (levelsKey(binding.definition.levels) === levelsKey(definition.levels)) return
    const next: ListDefinition = {
      ...binding.definition,
      levels: definition.levels,
      kind: definition.kind,
      ...(definition.name !== undefined && { name: definition.name }),
      modified: true,
    }
    edit.set(
      'numberingDefinitions',
      definitionsOf(edit).map((one) => (one.id === id ? next : one)),
    )
    edit.affected.add(`numbering:${id}`)
    linkStyles(edit, next, binding.definition.levels)
    for (const paragraph of paragraphsOf(edit.document)) {
      if (paragraph.listId === id) edit.replace(bindToList(edit, paragraph, id, paragraph.listLevel ?? 0))
    }
  },
}

export const listCommands = {
  'paragraph.list'(edit, command) {
    edit.checkBlocks(command.blockIds)
    const { startAt: _, ...next } = command
    let joined: string | undefined
    for (const [index, blockId] of command.blockIds.entries()) {
      // What follows the first paragraph joins its list, also behind other lists.
      const isNext = index > 0 && command.action === 'apply'
      actions[command.action](edit, blockId, isNext ? { ...next, ...(joined && { listId: joined }) } : command)
      if (index === 0) joined = bindingOf(edit, edit.paragraph(blockId))?.definition.id
    }
  },
} satisfies CommandFamily
