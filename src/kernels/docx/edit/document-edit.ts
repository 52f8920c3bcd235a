import { KernelFailure } from '@/kernels/frame'
import { firstLetter, openingBracket, RIGHT_TO_LEFT } from '@/text/scripts'
import {
  captionParts,
  changesOfMark,
  childrenOf,
  clampRange,
  collectTextSpans,
  type CommentAnchorNode,
  type ContentControl,
  ContentControlGuard,
  controlsWithin,
  createParagraph,
  type DocxCommand,
  formatAtOffset,
  hasLockedContents,
  hasLooksForBothWays,
  isFormOnly,
  isFormText,
  isTypedIn,
  lettersIn,
  type InlineNode,
  type FieldNode,
  type GroupNode,
  inlineLength,
  inlineNodeLength,
  inlineText,
  isBesideText,
  isDeletion,
  isEmptyInlines,
  lockedSpans,
  mapNodes,
  type MarkRevision,
  OBJECT_CHARACTER,
  orderSelection,
  pageBreaksOf,
  type ParagraphBlock,
  paragraphText,
  resolveParagraphFormats,
  type RevisionProvenance,
  splitInlines,
  splitsCharacter,
  type TableBlock,
  type TableCell,
  type TableRow,
  type TextFormat,
  type TextNode,
  type TextRange,
  walkInlineNodes,
  withDeletion,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordRevision,
  type WordSelection,
} from '@/word/model'
import type { MarkerNode } from '../read/inline'
import {
  type ChangeAuthor,
  type ControlGoes,
  deleteNodeTracked,
  deleteTracked,
  formatTracked,
  insertBesideOthers,
  insertTracked,
  isControlRange,
  isInsertionOfOthers,
  isRecent,
  replaceTracked,
  revisionNode,
} from '../track/changes'
import { isNew, sameLooksIn, withEndOf, withJoinedEnd, withoutNewLook } from '../track/properties'
import { Snapshot, type Units } from './block-list'
import { type BlockPlaces, BlockStore } from './block-store'
import type { IdSource } from './ids'
import { unwrapNodes } from './inline-nodes'
import {
  changeRange,
  formatOf,
  insertNodes,
  joinCuts,
  joinTexts,
  patchTextFormat,
  removeRange,
  stretchBetweenBreaks,
  typeText,
} from './inline-edit'

export type EmbeddedContent =
  | { readonly kind: 'html' | 'text'; readonly text: string }
  | { readonly kind: 'document'; readonly document: WordDocument }

/** Who runs the commands, when, and under which rules. */
export interface EditSettings {
  readonly actor: string
  readonly actorName?: string
  readonly initials?: string
  readonly timestamp: number
  /** ISO 8601. */
  readonly date: string
  /** Refuses changes inside locked controls. */
  readonly respectsLocks: boolean
  /** The own size of a registered picture, in pixels. */
  readonly mediaSize?: (assetId: string) => { readonly width: number; readonly height: number } | undefined
  /** Content in another format that the package holds, by its relationship. */
  readonly readChunk?: (relationshipId: string) => EmbeddedContent | undefined
  /** The text of a part of the package. */
  readonly readPart?: (path: string) => string | undefined
}

/** Latin words amid Arabic or Hebrew ones, with brackets round them. */
const LATIN_WORDS = /([([{«]?\p{Script=Latin}(?:[^\p{Script=Arabic}\p{Script=Hebrew}]*[\p{Script=Latin}\d])?[)\]}»]?)/u

/** Kinds of controls that other programs can't read with anything else than words in them. */
const WORDS_ONLY: ReadonlySet<string | undefined> = new Set(['text', 'date', 'dropDownList', 'comboBox'])

/** Kinds of controls that hold one value, and no further paragraphs or tables. */
const VALUE_CONTROLS: ReadonlySet<string | undefined> = new Set([
  'text',
  'date',
  'dropDownList',
  'comboBox',
  'checkBox',
  'picture',
])

/** In so many blocks before a number the looks of others are sought. */
const NEAR_BLOCKS = 20

/** What comes by typing: words, tabs and new lines. */
const isWritten = (node: InlineNode): boolean =>
  node.type === 'text' || node.type === 'tab' || (node.type === 'break' && node.breakType === 'line')

/** What typed text belongs to, because it replaces words of that. */
export type AroundText = Pick<DocxCommand<'text.insert'>, 'commentId' | 'linkId'>

/** Where text goes in at the edge of what encloses it: `place` is counted within the container. */
interface InnerEdge {
  readonly container:
    | GroupNode
    | CommentAnchorNode
    | FieldNode
    | Extract<InlineNode, { type: 'hyperlink' | 'bookmark' }>
  readonly place: number
}

/**
 * A document while commands change it. Commands change text and blocks through the operations here, which record tracked
 * changes, keep locked controls as they are and carry controls along; everything else they replace by `set`.
 */
export class DocumentEdit {
  readonly blocks: BlockStore
  /** Every node that a command changed, made or removed on purpose. */
  readonly affected = new Set<string>()
  selection: WordSelection | null = null
  /** Whether the current command is recorded as a tracked change. Commands without a mark in the format switch it off. */
  isTracked = false
  provenance: RevisionProvenance | undefined
  /** Whether an earlier state is being brought back: then nothing is protected against going. */
  isRestoring = false
  /** New ids of paragraphs by their old ones, after they got other identifiers. */
  rekeyed: ReadonlyMap<string, string> | undefined

  private units: Units
  private whole: Snapshot
  private readonly revisionIds = new Map<string, string>()
  /** Changes that go over several commands, because these change one word. */
  private readonly wordRevisionIds = new Map<string, string>()

  constructor(
    base: Snapshot,
    places: BlockPlaces,
    readonly ids: IdSource,
    readonly settings: EditSettings,
  ) {
    this.units = base.units
    this.whole = base
    this.blocks = new BlockStore(base.blocks, places)
  }

  /** The state that the document is in now. */
  get snapshot(): Snapshot {
    const { list } = this.blocks
    if (this.whole.blocks !== list || this.whole.units !== this.units) this.whole = new Snapshot(this.units, list)
    return this.whole
  }

  /** The document as it stands now. Its list of blocks costs a copy after every change, the other members nothing. */
  get document(): WordDocument {
    return this.snapshot.document
  }

  /** A member of the document other than its blocks. */
  get<Key extends keyof Units>(key: Key): Units[Key] {
    return this.units[key]
  }

  set<Key extends keyof Units>(key: Key, value: Units[Key]): void {
    if (this.units[key] === value) return
    const units = { ...this.units, [key]: value }
    if (value === undefined) delete (units as Record<string, unknown>)[key]
    this.units = units
  }

  /** Begins the next command. */
  begin(isTracked: boolean, provenance: RevisionProvenance | undefined): void {
    this.isTracked = isTracked
    this.provenance = provenance
    this.changed = undefined
    this.revisionIds.clear()
  }

  block(id: string): WordBlock {
    const block = this.blocks.find(id)
    if (!block) throw new KernelFailure('NotFound', `Block ${id} not found.`)
    return block
  }

  paragraph(id: string): ParagraphBlock {
    const block = this.blocks.find(id)
    if (block?.type !== 'paragraph') throw new KernelFailure('NotFound', `Paragraph ${id} not found.`)
    return block
  }

  table(id: string): TableBlock {
    const block = this.blocks.find(id)
    if (block?.type !== 'table') throw new KernelFailure('NotFound', `Table ${id} not found.`)
    return block
  }

  /** Puts the next version of a block in its place. */
  replace(block: WordBlock): void {
    this.blocks.replace(block)
    this.affected.add(block.id)
  }

  /** The paragraph with other content. */
  setContent(paragraph: ParagraphBlock, children: readonly InlineNode[]): ParagraphBlock {
    const { sectionBreakCarrier, fieldCodeOnly: _, ...rest } = paragraph
    const next: ParagraphBlock = {
      ...rest,
      children: joinCuts(children),
      ...(sectionBreakCarrier && isEmptyInlines(children) && { sectionBreakCarrier }),
    }
    this.replace(next)
    return next
  }

  /** The author of tracked changes while the current command is recorded as one. */
  get changeAuthor(): ChangeAuthor {
    const { actor, date } = this.settings
    return {
      author: actor,
      date,
      ...(this.provenance && { provenance: this.provenance }),
      revisionId: (type, neighbour) => this.revisionId(type, {}, neighbour?.revisionId),
      nodeId: () => this.ids.next('node'),
    }
  }

  /** The author of tracked changes outside of the body, which say where they are. */
  changeAuthorIn(place: Pick<WordRevision, 'note' | 'headerFooter' | 'paragraphMark'>): ChangeAuthor {
    return {
      ...this.changeAuthor,
      revisionId: (type, neighbour) => this.revisionId(type, place, neighbour?.revisionId),
    }
  }

  /** The paragraph that the current command changes. */
  private changed: string | undefined

  /** What follows is a tracked change of its own, not part of those that the command has made so far. */
  beginChange(): void {
    this.revisionIds.clear()
  }

  /** Forgets tracked changes whose last mark went. */
  dropRevisions(ids: ReadonlySet<string>): void {
    if (ids.size === 0) return
    for (const id of ids) this.affected.add(id)
    this.set(
      'revisions',
      this.units.revisions.filter((one) => !ids.has(one.id)),
    )
  }

  /**
   * The id of the tracked change that this command makes; all its changes of one kind are one. `facts` say what the change
   * is about when it isn't text.
   */
  revisionId(type: WordRevision['type'], facts: Partial<WordRevision> = {}, known?: string): string {
    const word = this.provenance?.continuousWordId
    const wordKey = typeof word === 'string' ? `${type} ${word}` : undefined
    let id = known ?? this.revisionIds.get(type) ?? (wordKey && this.wordRevisionIds.get(wordKey))
    if (id === undefined) {
      id = this.ids.next('revision')
      const { actor, date } = this.settings
      const blockId = facts.blockId ?? this.changed
      const revision: WordRevision = {
        id,
        type,
        author: actor,
        date,
        ...(blockId !== undefined && { blockId }),
        status: 'pending',
        ...facts,
        ...(this.provenance && { provenance: this.provenance }),
      }
      this.set('revisions', [...this.units.revisions, revision])
      this.affected.add(id)
    }
    this.revisionIds.set(type, id)
    if (wordKey) this.wordRevisionIds.set(wordKey, id)
    return id
  }

  /** The first words of a line, row or column that this person has just begun are one change with it. */
  continueLine(id: string): void {
    if (this.revisionIds.has('insert')) return
    const isOwn = (mark: MarkRevision | undefined) => mark?.type === 'insert' && mark.author === this.settings.actor
    const before = this.neighbour(id, 'before')
    const ends = [before, this.blocks.find(id)].map((one) => (one?.type === 'paragraph' ? one.markRevision : undefined))
    const recent = ends.filter((end) => end && isRecent(end, this.settings.date))
    const { row, cell } = this.cellAround(id) ?? {}
    const begun = [...recent, row?.revision, cell?.revision].find(isOwn)
    if (begun && !begun.move) this.revisionIds.set('insert', begun.id)
  }

  /** The place behind the field that takes words only and holds another place. A field of its own line has a new one below. */
  private besideField(at: WordPosition): WordPosition {
    const fields = this.units.contentControls.filter(
      ({ type, blockIds }) => WORDS_ONLY.has(type) && blockIds?.includes(at.blockId),
    )
    if (fields.length === 0) return at
    const paragraph = this.paragraph(at.blockId)
    for (const { control, start, end } of controlsWithin({ contentControls: fields }, paragraph)) {
      if (control.inlineNodeId !== undefined && start < at.offset && at.offset < end) return { ...at, offset: end }
    }
    const around = fields.find(({ inlineNodeId, rowIds }) => inlineNodeId === undefined && !rowIds)
    if (!around) return at
    const below = createParagraph(this.ids.paragraph())
    this.insertBlocks(around.blockIds!.at(-1)!, 'after', [below], true)
    return { blockId: below.id, offset: 0 }
  }

  /** Content put into a paragraph at an offset. Objects come to stand beside a field that takes words only. */
  insertInlines(given: WordPosition, nodes: readonly InlineNode[]): void {
    const { blockId, offset, breaks } = inlineText(nodes).includes(OBJECT_CHARACTER) ? this.besideField(given) : given
    const paragraph = this.editable({ blockId, offset })
    this.changed = blockId
    const isLineOfItsOwn = this.isTracked && inlineLength(nodes) > 0 && this.isStruckLine(paragraph)
    const at = { blockId, offset: Math.min(offset, inlineLength(paragraph.children)), breaks }
    if (this.isTracked && at.offset === 0) this.continueLine(blockId)
    const children = changeBetweenBreaks(paragraph.children, at, (stretch, place) =>
      this.isTracked ? insertTracked(stretch, place, nodes, this.changeAuthor) : insertNodes(stretch, place, nodes),
    )
    const next = this.setContent(paragraph, children)
    if (isLineOfItsOwn) this.replace(withoutDeletion(next))
    for (const node of nodes) this.affected.add(node.id)
    this.selectBehind(at, inlineLength(nodes))
  }

  /**
   * Whether this person struck a paragraph with its end, and no text of the one below together with it. What is written
   * there is seen on a line of its own, and has to stay on one.
   */
  private isStruckLine({ id, children, markRevision: mark }: ParagraphBlock): boolean {
    if (mark?.type !== 'delete' || mark.author !== this.settings.actor || inlineLength(children) > 0) return false
    const below = this.neighbour(id, 'after')
    if (below?.type !== 'paragraph') return true
    const [first] = below.children
    const isStruckToo = first?.type === 'revision' && first.changeType === 'delete' && first.date === mark.date
    return !(isStruckToo && first.author === mark.author) || this.isStruckLine(below)
  }

  /**
   * Text without line breaks put into a paragraph, with the format in force there unless one is given. `around` names a
   * comment and a link whose words it goes on with.
   */
  insertText(at: WordPosition, text: string, given?: TextFormat, around: AroundText = {}): void {
    if (text === '') return this.select(at.blockId, at.offset)
    const paragraph = this.editable(at)
    const offset = Math.min(at.offset, inlineLength(paragraph.children))
    const format = given ?? this.turnedFormat(paragraph, offset, text)
    const open = stretchBetweenBreaks(paragraph.children, at)
      ? undefined
      : (this.controlOpenAt(paragraph, { ...at, offset }) ??
        endingAt(paragraph.children, offset, around) ??
        referredWhole(paragraph, offset))
    if (open) {
      const { children } = open.container
      const like = collectTextSpans(children).at(open.place === 0 ? 0 : -1)?.format ?? typingFormat(paragraph, offset)
      const typed = this.textNodes(text, format ?? like)
      const isPlain = !this.isTracked && format === undefined
      const next = isPlain ? typeText(children, open.place, text) : undefined
      return this.growContainer({ ...at, offset }, open, typed, next)
    }
    if (!this.isTracked && format === undefined && !text.includes('\t')) {
      const children = changeBetweenBreaks(paragraph.children, { ...at, offset }, (stretch, place) =>
        typeText(stretch, place, text),
      )
      if (children) {
        const changed = children.find((node, index) => node !== paragraph.children[index])
        this.replace({ ...paragraph, children })
        if (changed) this.affected.add(changed.id)
        return this.selectBehind({ ...at, offset }, text.length)
      }
    }
    this.insertInlines({ ...at, offset }, this.textNodes(text, format ?? this.typingFormat(paragraph, offset)))
  }

  /**
   * That of letters that run the other way than those before them, where their style has looks of its own for each way. A
   * closing bracket looks like its opening one, and a number like those around it.
   */
  private turnedFormat(paragraph: ParagraphBlock, offset: number, text: string): TextFormat | undefined {
    const letter = firstLetter(text) ?? RIGHT_TO_LEFT.exec(text)?.[0]
    const opening = letter === undefined ? openingBracket(paragraphText(paragraph).slice(0, offset), text) : undefined
    const isNumber = letter === undefined && /\d/.test(text)
    if (letter === undefined && opening === undefined && !isNumber) return undefined
    const isTurned = typingFormat(paragraph, offset).rightToLeft === true
    // Digits after Latin ones go on with them.
    if (isNumber && !isTurned) return undefined
    const { textFormat } = resolveParagraphFormats(this.units.styles, paragraph)
    if (!hasLooksForBothWays(textFormat)) return undefined
    const rightToLeft = isNumber
      ? !this.hasLatinNumbers(paragraph)
      : opening === undefined
        ? RIGHT_TO_LEFT.test(letter!)
        : typingFormat(paragraph, opening + 1).rightToLeft === true
    if (rightToLeft === isTurned) return undefined
    return patchTextFormat(this.typingFormat(paragraph, offset), { rightToLeft: rightToLeft || null })
  }

  /** Whether a text in the place of Arabic or Hebrew letters has Latin words, which their style gives another look. */
  private hasTurnedWords(
    paragraph: ParagraphBlock,
    { from, to, text }: { readonly from: number; readonly to: number; readonly text: string },
    { rightToLeft }: TextFormat = {},
  ): boolean {
    if (!rightToLeft || text.search(LATIN_WORDS) < 0) return false
    if (paragraphText(paragraph).slice(from, to).search(LATIN_WORDS) >= 0) return false
    return hasLooksForBothWays(resolveParagraphFormats(this.units.styles, paragraph).textFormat)
  }

  /** Whether the numbers between Arabic or Hebrew letters look like Latin text in a paragraph, or in the last ones before it. */
  private hasLatinNumbers({ id }: ParagraphBlock): boolean {
    const position = this.blocks.positionOf(id) ?? 0
    for (let at = position; at >= Math.max(0, position - NEAR_BLOCKS); at--) {
      let isLatin: boolean | undefined
      walkInlineNodes([this.blocks.at(at)!], (node, paragraph) => {
        if (node.type !== 'text' || !/\d/.test(node.text) || /\p{Script=Latin}/u.test(node.text)) return
        if (RIGHT_TO_LEFT.test(paragraphText(paragraph))) isLatin = node.format.rightToLeft !== true
      })
      if (isLatin !== undefined) return isLatin
    }
    return false
  }

  /** The format that text takes there. Behind a question that is still open it doesn't look like one. */
  typingFormat(paragraph: ParagraphBlock, offset: number): TextFormat {
    const format = typingFormat(paragraph, offset)
    const place = Math.min(offset, inlineLength(paragraph.children))
    const isBehindQuestion = controlsWithin(this.units, paragraph).some(
      ({ control, start, end }) =>
        control.importedShowingPlaceholder && control.inlineNodeId !== undefined && start < end && end === place,
    )
    return isBehindQuestion ? patchTextFormat(format, { color: null, characterStyleId: null }) : format
  }

  /** Content put where somebody writes: words go into the control that is open there, as typed ones do. */
  insertWritten(at: WordPosition, nodes: readonly InlineNode[]): void {
    const paragraph = this.editable(at)
    const offset = Math.min(at.offset, inlineLength(paragraph.children))
    const areWords = nodes.length > 0 && nodes.every(isWritten)
    const control =
      areWords && !stretchBetweenBreaks(paragraph.children, at)
        ? this.controlOpenAt(paragraph, { ...at, offset })
        : undefined
    if (control) return this.growContainer({ ...at, offset }, control, nodes)
    // Links can't stand in links, nor insertions in others.
    const around = new Set(containersAt(paragraph.children, offset).map(({ type }) => type))
    const isTwice = ({ type }: InlineNode) => (type === 'hyperlink' || type === 'revision') && around.has(type)
    this.insertInlines(at, around.size > 0 ? unwrapNodes(nodes, isTwice) : nodes)
  }

  /** Puts nodes to an edge of what encloses a stretch of text. `next` is its whole content where that is known already. */
  private growContainer(
    at: WordPosition,
    { container, place }: InnerEdge,
    nodes: readonly InlineNode[],
    next: readonly InlineNode[] = this.isTracked
      ? insertTracked(container.children, place, nodes, this.changeAuthor)
      : insertNodes(container.children, place, nodes),
  ): void {
    const paragraph = this.paragraph(at.blockId)
    this.affected.add(container.id)
    const holds = (node: InlineNode): InlineNode | readonly InlineNode[] => {
      if (node === container) return { ...container, children: next }
      const isWithinOthers =
        this.isTracked && isInsertionOfOthers(node, this.changeAuthor) && node.children.includes(container)
      if (isWithinOthers && (container.type === 'commentAnchor' || container.type === 'hyperlink'))
        return insertBesideOthers(node, container, place, nodes, this.changeAuthor)
      const inner = childrenOf(node)
      return inner ? ({ ...node, children: inner.flatMap(holds) } as InlineNode) : node
    }
    this.setContent(paragraph, paragraph.children.flatMap(holds))
    this.selectBehind(at, inlineLength(nodes))
  }

  /**
   * The control at whose edge typing goes into it: where it ends, and in a form, whose other text is locked, where it
   * begins, too.
   */
  private controlOpenAt(paragraph: ParagraphBlock, at: WordPosition): InnerEdge | undefined {
    const { offset, isBehindControl, isInControl } = at
    const ending = isBehindControl || isInControl ? undefined : this.controlBeside(paragraph, offset, 'end')
    if (ending || (!isInControl && !isFormOnly(this.units))) return ending
    return this.controlBeside(paragraph, offset, 'start')
  }

  /** The innermost control within the text that ends or begins there and takes text, an emptied one too. */
  private controlBeside(paragraph: ParagraphBlock, offset: number, edge: 'start' | 'end'): InnerEdge | undefined {
    const open = new Set(
      this.units.contentControls.flatMap((control) => {
        const { blockIds, inlineNodeId } = control
        const isOpen = blockIds?.includes(paragraph.id) && isTypedIn(control)
        return isOpen && inlineNodeId !== undefined ? [inlineNodeId] : []
      }),
    )
    // Beside the texts of older forms, labels are written, unless these are locked.
    const takesFormText = edge === 'end' || isFormOnly(this.units)
    const visit = (nodes: readonly InlineNode[], from: number): InnerEdge | undefined => {
      let start = from
      for (const node of nodes) {
        const end = start + inlineNodeLength(node)
        const inner = start <= offset && offset <= end && !isDeletion(node) ? childrenOf(node) : undefined
        const found = inner && visit(inner, start)
        if (found) return found
        // What is written behind a control that was struck with the text round it isn't its own.
        const isOpen =
          node.type === 'inlineGroup'
            ? open.has(node.id) && !node.children.some(isControlRange)
            : takesFormText && isFormText(node)
        if (isOpen && (edge === 'end' ? end : start) === offset) {
          return { container: node as GroupNode | FieldNode, place: offset - start }
        }
        start = end
      }
      return undefined
    }
    return visit(paragraph.children, 0)
  }

  /** Text as nodes: a tab character is a node of its own. */
  textNodes(text: string, format: TextFormat): InlineNode[] {
    return text.split(/(\t)/).flatMap((part): InlineNode[] => {
      if (part === '') return []
      if (part === '\t') return [{ id: this.ids.next('text'), type: 'tab', format }]
      return [{ id: this.ids.next('text'), type: 'text', text: part, format }]
    })
  }

  /** Other texts in places of a paragraph, the last one first. Each is a tracked change of its own. */
  replaceTexts(blockId: string, places: readonly { from: number; to: number; text: string }[]): void {
    const paragraph = this.paragraph(blockId)
    const spans = this.isTracked ? [] : collectTextSpans(paragraph.children, 0, [], true)
    const texts = new Map<string, string>()
    for (const { from, to, text } of places) {
      const span = spans.find(({ start, end }) => start <= from && to <= end && from < end)
      if (!span || this.hasTurnedWords(paragraph, { from, to, text }, span.format)) {
        for (const one of places) {
          this.beginChange()
          this.replaceText(blockId, one.from, one.to, one.text)
        }
        return
      }
      const now = texts.get(span.id) ?? span.text
      texts.set(span.id, now.slice(0, from - span.start) + text + now.slice(to - span.start))
    }
    this.setTexts(paragraph, texts)
    const last = places.at(-1)
    if (last) this.select(blockId, last.from + last.text.length)
  }

  /** Gives text nodes of a paragraph, by their ids, other texts. */
  private setTexts(paragraph: ParagraphBlock, texts: ReadonlyMap<string, string>): void {
    const change = (nodes: readonly InlineNode[]): InlineNode[] =>
      nodes.map((node) => {
        const text = node.type === 'text' ? texts.get(node.id) : undefined
        if (text !== undefined) return withText(node as TextNode, text)
        const children = childrenOf(node)
        return children ? ({ ...node, children: change(children) } as InlineNode) : node
      })
    for (const id of texts.keys()) this.affected.add(id)
    this.setContent(paragraph, withoutEmptyTexts(change(paragraph.children)))
  }

  /** Other text in the place of a range's letters; it takes the first one's format. Objects between them stay. */
  replaceText(blockId: string, from: number, to: number, text: string): void {
    const paragraph = this.paragraph(blockId)
    const span = collectTextSpans(paragraph.children, 0, [], true).find((one) => one.end > from && one.start < to)
    const isWithin = span !== undefined && span.start <= from && to <= span.end
    const isTurned = this.hasTurnedWords(paragraph, { from, to, text }, span?.format)
    if (isWithin && !this.isTracked && !isTurned) {
      const changed = span.text.slice(0, from - span.start) + text + span.text.slice(to - span.start)
      this.setTexts(paragraph, new Map([[span.id, changed]]))
    } else {
      const format = span?.format ?? {}
      const pieces = isTurned ? text.split(LATIN_WORDS) : [text]
      // Every other piece is what was split at.
      const nodes = pieces.flatMap((piece, index) =>
        this.textNodes(piece, index % 2 ? patchTextFormat(format, { rightToLeft: null }) : format),
      )
      this.changed = blockId
      const inPlace =
        isWithin && text && this.isTracked
          ? replaceTracked(paragraph.children, from, to, nodes, this.changeAuthor)
          : undefined
      if (inPlace) this.setContent(paragraph, inPlace)
      else {
        const [first, ...others] = lettersIn(paragraph, from, to)
        for (const piece of others.toReversed()) this.deleteInlines(blockId, piece.from, piece.to)
        if (text) this.insertInlines({ blockId, offset: first?.to ?? to }, nodes)
        if (first) this.deleteInlines(blockId, first.from, first.to)
      }
    }
    this.select(blockId, from + text.length)
  }

  /**
   * Removes the content between two offsets of a paragraph, or marks it as deleted. Where that is all that a content control
   * holds, the control stays to be filled anew, but for the one that is meant itself.
   */
  deleteInlines(blockId: string, from: number, to: number, controlId?: string): void {
    const paragraph = this.paragraph(blockId)
    const [start, end] = clampRange(paragraph, from, to)
    if (start === end) return
    this.changed = blockId
    this.shortened.add(blockId)
    const goes: ControlGoes = (node, isOwnText) =>
      (!isOwnText || node.contentControlId === controlId) && !this.staysEmpty(node)
    const children = this.isTracked
      ? deleteTracked(paragraph.children, start, end, this.changeAuthor, goes)
      : removeRange(paragraph.children, start, end, (node) => this.staysEmpty(node))
    this.setContent(paragraph, children)
  }

  /** Fields of a form, and controls that are locked against removal. */
  private staysEmpty(node: InlineNode): boolean {
    if (isFormOnly(this.units))
      return isFormText(node) || (node.type === 'inlineGroup' && node.contentControlId !== undefined)
    if (node.type !== 'inlineGroup' || node.contentControlId === undefined) return false
    return this.units.contentControls.some(({ id, lock }) => id === node.contentControlId && lock?.startsWith('sdt'))
  }

  /**
   * A cell of a deleted row or column, with its text marked, too: some programs know the deletion only by that. The ends of
   * its paragraphs tell who had inserted the cell, as a file has room for one change of a cell only.
   */
  withDeletedText(cell: TableCell): TableCell {
    const insertion = changesOfMark(cell.revision).find(({ type }) => type === 'insert')
    /** Text of paragraphs that only end there because of this person. */
    let open: readonly InlineNode[] = []
    const blocks = cell.blocks.flatMap((block, index): WordBlock[] => {
      if (block.type === 'table') {
        const rows = block.rows.map((row) => ({ ...row, cells: row.cells.map((one) => this.withDeletedText(one)) }))
        return [{ ...block, rows }]
      }
      if (block.type !== 'paragraph') return [block]
      this.affected.add(block.id)
      const { children: text, markRevision: mark } = block
      const children = [...open, ...deleteTracked(text, 0, inlineLength(text), this.changeAuthor)]
      const isOwnEnd = mark?.type === 'insert' && mark.author === this.settings.actor
      open = isOwnEnd && cell.blocks[index + 1]?.type === 'paragraph' ? children : []
      if (open === children) return []
      return [{ ...block, children, markRevision: isOwnEnd ? mark : this.struckEnd(block.id, mark ?? insertion) }]
    })
    return { ...cell, blocks }
  }

  /** Marks a node of a paragraph as deleted: one without length is in no range. */
  markDeleted(blockId: string, nodeId: string): void {
    this.changed = blockId
    const paragraph = this.paragraph(blockId)
    this.setContent(paragraph, deleteNodeTracked(paragraph.children, nodeId, this.changeAuthor))
  }

  /** Changes the nodes between two offsets, above all their formats. */
  changeInlines(blockId: string, from: number, to: number, change: (node: InlineNode) => InlineNode): void {
    const paragraph = this.paragraph(blockId)
    const [start, end] = clampRange(paragraph, from, to)
    if (start === end) return
    this.changed = blockId
    const marksFormats = this.isTracked && !this.units.settings.doNotTrackFormatting
    let hasChanged = false
    const touched = (node: InlineNode) => {
      const next = change(node)
      if (next !== node) {
        this.affected.add(next.id)
        hasChanged = true
      }
      return next
    }
    const children = marksFormats
      ? formatTracked(paragraph.children, start, end, touched, this.changeAuthor, sameLooksIn(this, paragraph))
      : changeRange(paragraph.children, start, end, (node) => [touched(node)])
    // Otherwise text would be cut into pieces for nothing.
    if (hasChanged) this.setContent(paragraph, children)
  }

  /**
   * Puts blocks beside another, into the same cell and the same controls. `isOutside` keeps them out of controls that end
   * or begin there.
   */
  insertBlocks(near: string, side: 'before' | 'after', blocks: readonly WordBlock[], isOutside = false): void {
    this.placeBlocks(near, side, this.isTracked ? this.asInserted(blocks) : blocks, isOutside)
  }

  private placeBlocks(near: string, given: 'before' | 'after', blocks: readonly WordBlock[], isOutside = false): void {
    const side =
      given === 'after' && this.isSectionEnd(near) && !blocks.some(({ type }) => type === 'sectionBreak')
        ? 'before'
        : given
    const beyond = isOutside && this.hasControlsRound(near) ? this.neighbour(near, side)?.id : undefined
    this.blocks.splice(near, side === 'after' ? 1 : 0, 0, blocks)
    for (const block of blocks) this.affected.add(block.id)
    const last = blocks.at(-1)
    if (last?.type === 'paragraph' && last.markRevision) this.keepSectionEnd(last.id)
    if (!isOutside) this.joinControls(near, side, blocks)
    else if (beyond !== undefined) this.joinControls(near, side, blocks, beyond)
  }

  /** Whether a line only holds the break behind it. It would be seen as soon as something stood between them. */
  private isSectionEnd(id: string): boolean {
    const block = this.block(id)
    const isCarrier = block.type === 'paragraph' && block.sectionBreakCarrier === true
    return isCarrier && this.neighbour(id, 'after')?.type === 'sectionBreak'
  }

  /**
   * A section ends with the paragraph before its break. Where that one may go alone, the end gets a line of its own, which
   * isn't seen: otherwise the section would go with it.
   */
  keepSectionEnd(id: string): void {
    if (this.block(id).type !== 'paragraph' || this.neighbour(id, 'after')?.type !== 'sectionBreak') return
    const line: ParagraphBlock = { ...createParagraph(this.ids.paragraph()), sectionBreakCarrier: true }
    this.blocks.splice(id, 1, 0, [line])
    this.affected.add(line.id)
  }

  /** Puts blocks at the end of the body. */
  appendBlocks(blocks: readonly WordBlock[]): void {
    this.blocks.spliceTop(this.blocks.length, 0, this.isTracked ? this.asInserted(blocks) : blocks)
    for (const block of blocks) this.affected.add(block.id)
  }

  /** Words as a pending insertion in a paragraph. */
  asInsertedIn(blockId: string, nodes: readonly InlineNode[]): InlineNode[] {
    this.changed = blockId
    return [revisionNode(this.changeAuthor, 'insert', nodes)]
  }

  /** Blocks as a pending insertion: paragraphs with their marks, tables row by row. */
  asInserted(blocks: readonly WordBlock[]): WordBlock[] {
    const { actor: author, date } = this.settings
    return blocks.map((block) => {
      if (block.type === 'paragraph') {
        this.changed = block.id
        const { children } = block
        return {
          ...block,
          children: isEmptyInlines(children) ? children : [revisionNode(this.changeAuthor, 'insert', children)],
          markRevision: this.markRevision('insert', block.id),
        }
      }
      if (block.type !== 'table') return block
      const id = this.revisionId('insert', { table: { tableId: block.id } })
      return {
        ...block,
        rows: block.rows.map((row) => ({
          ...row,
          revision: { id, type: 'insert' as const, author, date },
          cells: row.cells.map((cell) => this.withInsertedText(cell)),
        })),
      }
    })
  }

  /** A cell of a new row or column, with its text marked, too: some programs know the insertion only by that. */
  withInsertedText(cell: TableCell): TableCell {
    const blocks = cell.blocks.map((block): WordBlock => {
      if (block.type === 'table') {
        const rows = block.rows.map((row) => ({ ...row, cells: row.cells.map((one) => this.withInsertedText(one)) }))
        return { ...block, rows }
      }
      if (block.type !== 'paragraph' || isEmptyInlines(block.children)) return block
      return { ...block, children: [revisionNode(this.changeAuthor, 'insert', block.children)] }
    })
    return { ...cell, blocks }
  }

  /** Removes blocks, or marks them as deleted. */
  deleteBlocks(ids: readonly string[]): void {
    if (!this.isTracked) return this.removeBlocks(ids)
    const { actor: author, date } = this.settings
    const gone: string[] = []
    /** Paragraphs with text of others that only end here because of this person. */
    const ends: string[] = []
    for (const id of ids) {
      const block = this.block(id)
      const own = (mark: { readonly type: string; readonly author?: string } | undefined) =>
        mark?.type === 'insert' && mark.author === author
      if (block.type === 'paragraph') {
        this.shortened.add(id)
        this.deleteInlines(id, 0, Infinity)
        for (const one of pageBreaksOf(this.paragraph(id).children)) this.markDeleted(id, one.id)
        const left = this.paragraph(id)
        if (!own(left.markRevision)) this.replace({ ...left, markRevision: this.struckEnd(id, left.markRevision) })
        else if (left.children.length === 0) gone.push(id)
        else ends.push(id)
      } else if (block.type === 'table') {
        if (block.rows.every((row) => own(row.revision))) gone.push(id)
        else {
          const revision = {
            id: this.revisionId('delete', { table: { tableId: id } }),
            type: 'delete' as const,
            author,
            date,
          }
          this.replace({
            ...block,
            rows: block.rows
              .filter((row) => !own(row.revision))
              .map((row) => ({
                ...row,
                revision: withDeletion(row.revision, revision),
                cells: row.cells.map((cell) => this.withDeletedText(cell)),
              })),
          })
        }
      } else gone.push(id)
    }
    if (gone.length > 0) this.removeBlocks(gone)
    for (const id of ends.toReversed()) {
      const left = this.paragraph(id)
      const next = this.neighbour(id, 'after')
      if (next?.type === 'paragraph') {
        this.replace(withEndOf({ ...next, children: [...left.children, ...next.children] }, left))
        this.removeBlocks([id])
      } else this.replace({ ...left, markRevision: this.struckEnd(id, left.markRevision) })
    }
  }

  /**
   * Takes blocks out to put them elsewhere. A control that lies in them whole goes along; from others they are taken. A
   * cell that would be left empty keeps an empty paragraph.
   */
  liftBlocks(ids: readonly string[]): WordBlock[] {
    const lifted = new Set(ids)
    const blocks = ids.map((id) => this.block(id))
    for (const id of ids) {
      const rest = !this.blocks.isTopLevel(id) && this.standsAlone(id) ? [createParagraph(this.ids.paragraph())] : []
      this.blocks.splice(id, 0, 1, rest)
    }
    const controls = this.units.contentControls.map((control) => {
      const { blockIds = [], rootBlockIds } = control
      const left = blockIds.filter((id) => !lifted.has(id))
      if (left.length === blockIds.length || left.length === 0) return control
      return {
        ...control,
        blockIds: left,
        ...(rootBlockIds && { rootBlockIds: rootBlockIds.filter((id) => !lifted.has(id)) }),
      }
    })
    if (controls.some((control, index) => control !== this.units.contentControls[index]))
      this.set('contentControls', controls)
    return blocks
  }

  /** Takes blocks out. A body or cell that would be left empty keeps an empty paragraph. */
  removeBlocks(ids: readonly string[]): void {
    this.keepRangeEnds(ids)
    this.dropBlocks(ids)
  }

  /** Takes blocks out, with the fields that begin in them: a generated list's own one ends in the text behind. */
  dropBlocks(ids: readonly string[]): void {
    for (const id of ids) {
      if (this.standsAlone(id) || this.closesTable(id)) this.blocks.splice(id, 0, 1, [this.emptyInPlaceOf(id)])
      else this.blocks.splice(id, 0, 1, [])
      this.affected.add(id)
    }
    this.leaveControls(new Set(ids))
  }

  /** The paragraph that a cell keeps looks like the one that stood there: what is written next belongs to the table. */
  private emptyInPlaceOf(id: string): ParagraphBlock {
    const block = this.block(id)
    const isNew = block.type === 'paragraph' && block.markRevision?.type === 'insert'
    // Still part of what may be rejected.
    const end = isNew ? { markRevision: block.markRevision } : {}
    const empty = { ...createParagraph(this.ids.paragraph()), ...end }
    if (block.type !== 'paragraph' || this.blocks.isTopLevel(id) || block.listId !== undefined) return empty
    const { styleId, __paragraphMarkFormat, format } = block
    const { pageBreakBefore: _, ...kept } = format
    return {
      ...empty,
      format: kept,
      ...(styleId !== undefined && { styleId }),
      ...(__paragraphMarkFormat && { __paragraphMarkFormat }),
    }
  }

  /** Bookmarks and fields that begin or end in blocks that go, and cover others too, do so in the text beside from now on. */
  private keepRangeEnds(ids: readonly string[]): void {
    const { begins, ends } = openRanges(ids.flatMap((id) => this.blocks.find(id) ?? []))
    if (begins.length + ends.length === 0) return
    const gone = new Set(ids)
    const list = this.listOf(ids[0]!)
    const stays = (block: WordBlock) => block.type === 'paragraph' && !gone.has(block.id)
    const before = list
      .slice(
        0,
        list.findIndex(({ id }) => gone.has(id)),
      )
      .findLast(stays)
    const after = list.slice(list.findLastIndex(({ id }) => gone.has(id)) + 1).find(stays)
    const add = (block: WordBlock | undefined, front: readonly InlineNode[], back: readonly InlineNode[]) => {
      if (block?.type !== 'paragraph' || front.length + back.length === 0) return
      this.replace({ ...block, children: [...front, ...block.children, ...back] })
    }
    add(before, [], ends)
    add(after, begins, [])
  }

  /** The list that holds a block: the body's, or a cell's. */
  listOf(id: string): readonly WordBlock[] {
    const position = this.blocks.positionOf(id)
    if (position === undefined) throw new KernelFailure('NotFound', `Block ${id} not found.`)
    const top = this.blocks.at(position)!
    return top.id === id ? this.blocks.blocks : cellInside(top as TableBlock, id)!.cell.blocks
  }

  /** The innermost cell that holds a block, with its table. */
  cellAround(id: string): CellAround | undefined {
    const position = this.blocks.positionOf(id)
    const top = position === undefined ? undefined : this.blocks.at(position)
    return top?.type === 'table' ? cellInside(top, id) : undefined
  }

  /** Whether nothing but section breaks stands beside a block. */
  private standsAlone(id: string): boolean {
    // In a long body its neighbours tell, without a copy of the list.
    const position = this.blocks.positionOf(id)
    const isTop = position !== undefined && this.blocks.at(position)!.id === id
    const list =
      isTop && this.blocks.length > 8
        ? [-1, 1].flatMap((step) => this.blocks.at(position + step) ?? [])
        : this.listOf(id)
    return list.every((block) => block.id === id || block.type === 'sectionBreak')
  }

  /** Whether a block is the last one behind a table: a body or cell ends in a paragraph. */
  private closesTable(id: string): boolean {
    const position = this.blocks.positionOf(id)
    const isTop = position !== undefined && this.blocks.at(position)!.id === id
    if (isTop) return position === this.blocks.length - 1 && this.blocks.at(position - 1)?.type === 'table'
    const list = this.listOf(id)
    return list.at(-1)!.id === id && list.at(-2)?.type === 'table'
  }

  /** Whether a block is the last one of a cell, whose end comes and goes with the cell alone. */
  private endsCell(id: string): boolean {
    return this.cellAround(id)?.cell.blocks.at(-1)?.id === id
  }

  /** The paragraph cut in two; gives the new one, which is the second. */
  splitParagraph(at: WordPosition): ParagraphBlock {
    const paragraph = this.editable(at)
    const stretch = at.breaks === undefined ? undefined : stretchBetweenBreaks(paragraph.children, at)
    // A line made above a generated list is none of its entries, which the next update replaces.
    const isAboveList = !stretch && at.offset === 0 && this.opensGeneratedList(paragraph)
    const cutAt = isAboveList ? paragraph.children.findIndex(opensField) : stretch?.to
    const [left, right] =
      cutAt === undefined
        ? keepControlWhole(splitInlines(paragraph.children, at.offset))
        : [paragraph.children.slice(0, cutAt), paragraph.children.slice(cutAt)]
    const isAtEnd = right.length === 0 || inlineLength(right) === 0
    const { markRevision, markFormatRevision, generatedListEnd, sectionBreakCarrier: _, ...kept } = paragraph
    // Behind a paragraph that is struck as a whole, the new one has the new end: it stays when the other goes.
    const isStruck = markRevision?.type === 'delete' && inlineLength(paragraph.children) === 0
    const isGone = isStruck && !this.endsCell(paragraph.id)
    const endChange = markFormatRevision && { markFormatRevision }
    // What others know the text by goes with it.
    const movesAll = !isAtEnd && inlineLength(left) === 0
    const { sourceAnchors, ...rest } = kept
    const { generatedList: _______, ...ordinary } = rest
    const first = isAboveList ? ordinary : movesAll ? withoutCapital(rest) : kept
    const id = this.ids.paragraph()
    const behind = () => (closesGeneratedList(paragraph) ? createParagraph(id) : this.following(paragraph))
    const following = isAtEnd ? behind() : paragraph
    const next = movesAll ? following : withoutCapital(following)
    const { pageBreakBefore: __, ...format } = next.format
    const {
      sourceParaId: ___,
      sourceAnchors: ____,
      markRevision: _____,
      markFormatRevision: ______,
      propertyRevision,
      ...copied
    } = next
    const second: ParagraphBlock = {
      ...copied,
      ...(!isGone && endChange),
      id,
      format,
      children: right,
      ...(movesAll && sourceAnchors && { sourceAnchors }),
      // Both halves have been changed.
      ...(propertyRevision && !isAtEnd && { propertyRevision }),
    }
    const inserted = this.isTracked ? this.markRevision('insert', isGone ? id : paragraph.id) : undefined
    const [revision, lastRevision] = isGone ? [markRevision, inserted] : [inserted, markRevision]
    const cut = {
      ...first,
      ...(isGone && endChange),
      children: left,
      ...(generatedListEnd !== undefined && { generatedListEnd }),
      ...(revision && { markRevision: revision }),
    }
    // New text had no look before; the old end behind it had.
    this.replace(withoutNewLook(cut))
    this.placeBlocks(paragraph.id, 'after', [
      withoutListEnd({
        ...(isNew(cut) ? withEndOf(second, cut) : second),
        ...(lastRevision && { markRevision: lastRevision }),
      }),
    ])
    this.moveControls(second, id)
    if (movesAll) this.leavePartFrame(paragraph.id)
    this.select(id, 0)
    return this.paragraph(id)
  }

  /** A line made above a table of contents in its frame stands outside: other programs remove the two together. */
  private leavePartFrame(id: string): void {
    const controls = this.units.contentControls
    const isAbove = ({ type, blockIds }: ContentControl) => type === 'docPartObj' && blockIds?.[0] === id
    if (!controls.some(isAbove)) return
    const others = (ids: readonly string[] = []) => ids.filter((one) => one !== id)
    const next = controls.map((control) => {
      if (!isAbove(control)) return control
      const { blockIds, rootBlockIds } = control
      return { ...control, blockIds: others(blockIds), ...(rootBlockIds && { rootBlockIds: others(rootBlockIds) }) }
    })
    this.set('contentControls', next)
  }

  private opensGeneratedList({ id, generatedList, children }: ParagraphBlock): boolean {
    if (!generatedList || !children.some(opensField)) return false
    const list = this.listOf(id)
    const before = list[list.findIndex((block) => block.id === id) - 1]
    return before?.type !== 'paragraph' || before.generatedList?.id !== generatedList.id
  }

  /** What a paragraph begins with that is started at the end of another. */
  private following(paragraph: ParagraphBlock): ParagraphBlock {
    const style = this.units.styles.find((one) => one.id === (paragraph.styleId ?? 'Normal'))
    const nextId = style?.nextStyleId
    if (nextId === undefined || nextId === style!.id || !this.units.styles.some((one) => one.id === nextId)) {
      // One writes on as before, however the paragraph began.
      const { __paragraphMarkFormat: mark, ...others } = withoutOutline(paragraph)
      // The line of a blank at the end isn't that of the text.
      const written = this.typingFormat(paragraph, paragraphText(paragraph).trimEnd().length)
      return mark || Object.keys(written).length > 0 ? { ...others, __paragraphMarkFormat: written } : others
    }
    const {
      listId: _,
      listLevel: __,
      numbering: ___,
      lineHeightRule: ____,
      __paragraphBorders: _____,
      __frame: ______,
      ...rest
    } = paragraph
    const { rightToLeft } = paragraph.format
    const format = rightToLeft === undefined ? {} : { rightToLeft }
    return { ...withoutOutline(rest), styleId: nextId, format, __paragraphMarkFormat: {} }
  }

  private markRevision(type: 'insert' | 'delete', blockId: string, more: Partial<WordRevision> = {}) {
    const { actor, date } = this.settings
    const id = this.revisionId(type, { blockId, paragraphMark: true, ...more })
    return { id, type, author: actor, date }
  }

  /** The changes of a paragraph's end that is struck now, with those that it had. */
  private struckEnd(blockId: string, before: MarkRevision | undefined, more?: Partial<WordRevision>): MarkRevision {
    return before?.type === 'delete' ? before : withDeletion(before, this.markRevision('delete', blockId, more))
  }

  /** Joins a paragraph with the one after it. Tracked, both stay and the first one's mark counts as deleted. */
  mergeParagraphs(firstId: string, secondId: string): void {
    const first = this.paragraph(firstId)
    this.shortened.add(firstId)
    if (!this.isTracked) return this.joinParagraphs(first, this.paragraph(secondId))
    if (this.isOwnEnd(first)) {
      const second = this.paragraph(secondId)
      return this.isStruckAboveNew(first, second)
        ? this.exchangeEnds(first, second)
        : this.joinParagraphs(first, second)
    }
    this.select(firstId, inlineLength(first.children))
    if (first.markRevision?.type === 'delete') return
    const structure = { kind: 'paragraphMerge' as const, firstBlockId: firstId, secondBlockId: secondId }
    this.replace({ ...first, markRevision: this.struckEnd(firstId, first.markRevision, { structure }) })
  }

  /** Whether all of a paragraph is struck, and this person wrote all of the one below it. */
  private isStruckAboveNew(first: ParagraphBlock, second: ParagraphBlock): boolean {
    const isStruck = inlineLength(first.children) === 0 && !isEmptyInlines(first.children)
    const isNew = (node: InlineNode) =>
      node.type === 'revision' && node.changeType === 'insert' && node.author === this.settings.actor
    const isOld = second.markRevision !== undefined || first.sectionBreakCarrier || second.sectionBreakCarrier
    return isStruck && !isOld && inlineLength(second.children) > 0 && second.children.every(isNew)
  }

  /** The old end goes with the struck text and the new one with the new text, so that neither leaves an empty line. */
  private exchangeEnds(first: ParagraphBlock, second: ParagraphBlock): void {
    this.replace({ ...first, markRevision: this.markRevision('delete', first.id) })
    this.replace({ ...second, markRevision: first.markRevision! })
    this.select(second.id, 0)
  }

  /** Whether a paragraph only ends where it does because of this person, and nobody has accepted that yet. */
  isOwnEnd({ markRevision: mark }: ParagraphBlock): boolean {
    return mark?.type === 'insert' && mark.author === this.settings.actor
  }

  /** Paragraphs that lost text or their end. */
  private readonly shortened = new Set<string>()

  /**
   * Takes away the lines that this person began and emptied again. Such a line has the end that stood behind the text
   * before it; with that marked as deleted, accepting would join the neighbours. Instead, the old end is where it was.
   */
  takeBackLines(): void {
    for (const id of this.shortened) {
      const line = this.blocks.find(id)
      if (line?.type !== 'paragraph' || !isEmptyInlines(line.children)) continue
      const { markRevision: mark } = line
      if (mark?.type !== 'delete' || mark.author !== this.settings.actor) continue
      const [before, after] = [this.neighbour(id, 'before'), this.neighbour(id, 'after')]
      if (before?.type !== 'paragraph' || !this.isOwnEnd(before) || after?.type !== 'paragraph') continue
      this.replace(withoutDeletion({ ...before, markRevision: mark }))
      this.removeBlocks([id])
      const { selection } = this
      if ([selection?.anchor.blockId, selection?.focus.blockId].includes(id)) this.select(after.id, 0)
    }
    this.shortened.clear()
  }

  private joinParagraphs(first: ParagraphBlock, second: ParagraphBlock): void {
    const { id: firstId } = first
    const { id: secondId } = second
    const length = inlineLength(first.children)
    // Who takes away the empty line below a line that is drawn across the page keeps that. A frame goes with its text.
    const borders = first.__paragraphBorders ?? []
    const isLine = borders.length > 0 && !borders.some(({ side }) => side === 'left' || side === 'right')
    const isDrawn = isLine && isEmptyInlines(second.children)
    // Objects beside the text don't make a line of their own. What only holds a section's end has no look to give.
    const isUnseen = second.sectionBreakCarrier === true
    const isEmpty = !isDrawn && !isUnseen && isEmptyInlines(first.children.filter((node) => !isBesideText(node)))
    const { markRevision: end, sectionBreakCarrier: __, ...kept } = isEmpty ? { ...second, id: firstId } : first
    const children = joinTexts(first.children, second.children).filter(
      (node, _index, all) => node.type !== 'text' || node.text !== '' || all.length === 1,
    )
    if (isEmpty) this.takeOverControls(secondId, firstId)
    const joined = {
      ...kept,
      children: joinCuts(children),
      ...(second.markRevision && { markRevision: second.markRevision }),
    } as ParagraphBlock
    this.replace(end?.type === 'insert' ? withJoinedEnd(this, joined, first, second) : joined)
    this.blocks.splice(secondId, 0, 1, [])
    this.affected.add(secondId)
    this.moveControls(second, firstId)
    this.leaveControls(new Set([secondId]))
    this.select(firstId, length)
  }

  /** Controls round a paragraph hold the one that stands in its place, unless this has others. */
  private takeOverControls(blockId: string, nextId: string): void {
    const holds = (control: ContentControl, id: string) => !control.inlineNodeId && control.blockIds?.includes(id)
    const controls = this.units.contentControls
    const areOthers = controls.some((control) => holds(control, nextId) && !holds(control, blockId))
    const isMeant = (control: ContentControl) => holds(control, blockId) && !holds(control, nextId)
    if (areOthers || !controls.some(isMeant)) return
    const rename = (ids: readonly string[] | undefined) => ids?.map((id) => (id === blockId ? nextId : id))
    const next = controls.map((control): ContentControl => {
      if (!isMeant(control)) return control
      const rootBlockIds = rename(control.rootBlockIds)
      return { ...control, blockIds: rename(control.blockIds)!, ...(rootBlockIds && { rootBlockIds }) }
    })
    this.set('contentControls', next)
  }

  /** The paragraphs of a range, in order, each with the offsets that it covers. */
  spans(range: TextRange): { readonly paragraph: ParagraphBlock; readonly from: number; readonly to: number }[] {
    const { anchor, focus } = range
    if (anchor.blockId === focus.blockId) {
      const paragraph = this.paragraph(anchor.blockId)
      const [from, to] = clampRange(
        paragraph,
        Math.min(anchor.offset, focus.offset),
        Math.max(anchor.offset, focus.offset),
      )
      return [{ paragraph, from, to }]
    }
    this.paragraph(anchor.blockId)
    this.paragraph(focus.blockId)
    const { start, end, startIndex, endIndex, paragraphs } = orderSelection(this.document, range)
    return paragraphs.slice(startIndex, endIndex + 1).map((paragraph, index, all) => {
      const [from, to] = clampRange(
        paragraph,
        index === 0 ? start.offset : 0,
        index === all.length - 1 ? end.offset : Infinity,
      )
      return { paragraph, from, to }
    })
  }

  /** Refuses ranges that cut a character in two or touch locked content. */
  checkRange(range: TextRange): void {
    for (const { blockId, offset } of [range.anchor, range.focus]) {
      if (splitsCharacter(paragraphText(this.paragraph(blockId)), offset)) {
        throw new KernelFailure('InvalidArgument', 'Text ranges cannot split a Unicode scalar value.')
      }
    }
    if (this.hasLocks) this.guard.assertContentControlRangeEditable(range)
  }

  checkBlocks(ids: readonly string[]): void {
    if (this.hasLocks) this.guard.assertContentControlBlocksEditable(ids)
  }

  /** Tells for offsets of a paragraph whether the text between them is locked. */
  lockTest(paragraph: ParagraphBlock): (from: number, to: number) => boolean {
    const spans = this.hasLocks ? lockedSpans(this.units.contentControls, paragraph) : []
    return (from, to) => spans.some(({ start, end }) => from < end && to > start)
  }

  private get hasLocks(): boolean {
    return this.settings.respectsLocks && this.units.contentControls.some(hasLockedContents)
  }

  private readonly guard = new ContentControlGuard({ getDocument: () => this.document })

  /** The paragraph at a place where text may be changed. */
  private editable(at: WordPosition): ParagraphBlock {
    const paragraph = this.paragraph(at.blockId)
    if (splitsCharacter(paragraphText(paragraph), at.offset)) {
      throw new KernelFailure('InvalidArgument', 'Text positions cannot split a Unicode scalar value.')
    }
    if (this.hasLocks) this.guard.assertContentControlPositionEditable(at)
    return paragraph
  }

  /** Puts the caret there. */
  select(blockId: string, offset: number, isInControl = false): void {
    const caret = { blockId, offset, ...(isInControl && { isInControl }) }
    this.selection = { anchor: caret, focus: caret }
  }

  /** The caret behind what was put in; before a page's end it stays there. */
  selectBehind({ blockId, offset, breaks }: WordPosition, length: number): void {
    const focus = { blockId, offset: offset + length, ...(breaks !== undefined && { breaks: 0 }) }
    this.selection = { anchor: focus, focus }
  }

  private hasControlsRound(id: string): boolean {
    return this.units.contentControls.some((control) => !control.inlineNodeId && control.blockIds?.includes(id))
  }

  /** Whether a block is the value of a control, such as a plain text or a date: what is new stands beside the control. */
  isValue(id: string | undefined): boolean {
    if (id === undefined) return false
    return this.units.contentControls.some(
      ({ type, inlineNodeId, blockIds }) =>
        !inlineNodeId && VALUE_CONTROLS.has(type) && blockIds?.includes(id) === true,
    )
  }

  neighbour(id: string, side: 'before' | 'after'): WordBlock | undefined {
    const list = this.listOf(id)
    return list[list.findIndex((block) => block.id === id) + (side === 'after' ? 1 : -1)]
  }

  /** `beyond` is the block on the other side: given one, only controls round both take the blocks in. */
  private joinControls(near: string, side: 'before' | 'after', blocks: readonly WordBlock[], beyond = near): void {
    const ids = blocks.map((block) => block.id)
    const add = (list: readonly string[] | undefined) => {
      const at = list?.indexOf(near) ?? -1
      return at < 0 ? list : list!.toSpliced(side === 'after' ? at + 1 : at, 0, ...ids)
    }
    const controls = this.units.contentControls
    const isRound = ({ inlineNodeId, blockIds }: ContentControl) =>
      inlineNodeId === undefined && blockIds?.includes(near) === true && blockIds.includes(beyond)
    if (!controls.some(isRound)) return
    this.set(
      'contentControls',
      controls.map((control) => {
        if (!isRound(control)) return control
        const rootBlockIds = add(control.rootBlockIds)
        return { ...control, blockIds: add(control.blockIds), ...(rootBlockIds && { rootBlockIds }) }
      }),
    )
  }

  /** Refuses to let a control go that is locked against it. */
  checkRemoval({ lock }: ContentControl): void {
    if (this.isRestoring || !this.settings.respectsLocks || (lock !== 'sdtLocked' && lock !== 'sdtContentLocked'))
      return
    throw new KernelFailure('PermissionDenied', 'This content control is locked against removal.')
  }

  /** Drops the records of controls whose text is gone. */
  dropControls(ids: readonly string[]): void {
    if (ids.length === 0) return
    const lost = new Set(ids)
    for (const control of this.units.contentControls) if (lost.has(control.id)) this.checkRemoval(control)
    this.set(
      'contentControls',
      this.units.contentControls.filter(({ id }) => !lost.has(id)),
    )
  }

  /** Controls within text that now stands in another paragraph. */
  private moveControls(text: ParagraphBlock, blockId: string): void {
    const controls = this.units.contentControls
    if (!controls.some((control) => control.inlineNodeId !== undefined)) return
    const moved = new Set<string>()
    walkInlineNodes([text], ({ id }) => {
      moved.add(id)
    })
    const isMoved = ({ inlineNodeId }: ContentControl) => inlineNodeId !== undefined && moved.has(inlineNodeId)
    if (!controls.some(isMoved)) return
    this.set(
      'contentControls',
      controls.map((control) => (isMoved(control) ? { ...control, blockIds: [blockId] } : control)),
    )
  }

  /** Takes blocks and rows that are gone out of the controls round them. One that held nothing else goes too. */
  leaveControls(ids: ReadonlySet<string>): void {
    const controls = this.units.contentControls
    const covers = ({ blockIds, rowIds }: ContentControl) =>
      blockIds?.some((id) => ids.has(id)) || rowIds?.some((id) => ids.has(id))
    if (!controls.some(covers)) return
    const left = controls.flatMap((control) => {
      if (!covers(control)) return [control]
      const blockIds = control.blockIds?.filter((id) => !ids.has(id)) ?? []
      const rowIds = control.rowIds?.filter((id) => !ids.has(id))
      const rootBlockIds = control.rootBlockIds?.filter((id) => !ids.has(id))
      if (blockIds.length === 0 || rowIds?.length === 0) {
        this.checkRemoval(control)
        return []
      }
      return [{ ...control, blockIds, ...(rootBlockIds && { rootBlockIds }), ...(rowIds && { rowIds }) }]
    })
    this.set('contentControls', left)
  }
}

/** What an offset lies strictly within, from the outside in. */
function containersAt(nodes: readonly InlineNode[], offset: number): readonly InlineNode[] {
  let start = 0
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    const children = start < offset && offset < end ? childrenOf(node) : undefined
    if (children) return [node, ...containersAt(children, offset - start)]
    start = end
  }
  return []
}

/** The link, or else the last piece of the comment's words, that ends at an offset. */
function endingAt(nodes: readonly InlineNode[], offset: number, around: AroundText, from = 0): InnerEdge | undefined {
  let start = from
  let found: InnerEdge | undefined
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    if (start <= offset && offset <= end && !isDeletion(node)) {
      const isMeant =
        (node.type === 'commentAnchor' && node.commentId === around.commentId) ||
        (node.type === 'hyperlink' && node.id === around.linkId)
      if (isMeant && end === offset) found = { container: node, place: offset - start }
      found = endingAt(childrenOf(node) ?? [], offset, around, start) ?? found
    }
    start = end
  }
  return found
}

/**
 * The bookmark by which references name the whole text of a paragraph, such as a heading, at whose end somebody writes: it
 * goes on with the text. That of a caption's number doesn't.
 */
function referredWhole(paragraph: ParagraphBlock, offset: number): InnerEdge | undefined {
  let found: InnerEdge | undefined
  let nodes = paragraph.children
  for (;;) {
    const [only, ...others] = nodes.filter((node) => inlineNodeLength(node) > 0)
    if (only?.type !== 'bookmark' || others.length > 0) break
    if (/^_(?:Ref|Toc)\d/i.test(only.name)) found = { container: only, place: offset }
    nodes = only.children
  }
  const isAtEnd = found && offset > 0 && offset === inlineLength(paragraph.children)
  return isAtEnd && !captionParts(paragraph) ? found : undefined
}

/** A text node with other words. The element of a symbol would write the symbol that stood there. */
function withText({ __wordSymbolSource: symbol, sourceType, ...node }: TextNode, text: string): TextNode {
  return { ...node, text, ...(!symbol && sourceType !== undefined && { sourceType }) }
}

/** Emptied texts go, except the only one, which keeps the paragraph's format. */
const withoutEmptyTexts = (nodes: readonly InlineNode[]) =>
  nodes.length < 2 ? nodes : nodes.filter((node) => node.type !== 'text' || node.text !== '')

/** Changes what stands on one side of a page's end, and leaves the other as it is. */
function changeBetweenBreaks<Result extends readonly InlineNode[] | undefined>(
  nodes: readonly InlineNode[],
  at: WordPosition,
  change: (stretch: readonly InlineNode[], offset: number) => Result,
): Result | InlineNode[] {
  const stretch = stretchBetweenBreaks(nodes, at)
  if (!stretch) return change(nodes, at.offset)
  const { from, to, offset } = stretch
  const changed = change(nodes.slice(from, to), offset)
  return changed && [...nodes.slice(0, from), ...changed, ...nodes.slice(to)]
}

/** The format that text takes in a paragraph: that of the letters beside it, in an empty one that of its mark. */
export function typingFormat(paragraph: ParagraphBlock, offset: number): TextFormat {
  if (isEmptyInlines(paragraph.children)) {
    const only = paragraph.children[0]
    return (only && formatOf(only)) ?? paragraph.__paragraphMarkFormat ?? {}
  }
  return formatAtOffset(paragraph, offset)
}

/** The marks of bookmarks and fields that only begin, or only end, in some blocks. */
function openRanges(blocks: readonly WordBlock[]): {
  readonly begins: readonly InlineNode[]
  readonly ends: readonly InlineNode[]
} {
  const bookmarks = new Map<string, InlineNode>()
  const fields: InlineNode[][] = []
  const ends: InlineNode[] = []
  walkInlineNodes(blocks, (node) => {
    const { sourceType, sourceId, fieldCharType, instruction } = node as MarkerNode
    if (sourceId !== undefined && (sourceType === 'bookmarkStart' || sourceType === 'bookmarkEnd')) {
      if (!bookmarks.delete(sourceId)) bookmarks.set(sourceId, node)
    } else if (node.type !== 'inlineGroup') return
    else if (fieldCharType === 'begin') fields.push([node])
    else if (fieldCharType === 'end' && fields.length > 0) fields.pop()
    else if (fieldCharType !== undefined || instruction !== undefined) (fields.at(-1) ?? ends).push(node)
  })
  const open = [...bookmarks.values()]
  return {
    begins: [...open.filter(({ sourceType }) => sourceType === 'bookmarkStart'), ...fields.flat()],
    ends: [...ends, ...open.filter(({ sourceType }) => sourceType === 'bookmarkEnd')],
  }
}

/** A content control that is cut in two stays with the first half: it can't stand in two paragraphs. */
function keepControlWhole([left, right]: readonly [readonly InlineNode[], readonly InlineNode[]]) {
  const controlOf = (node: InlineNode) => (node.type === 'inlineGroup' ? node.contentControlId : undefined)
  const cut = new Set<string | undefined>()
  const collect = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.id.endsWith('-left')) cut.add(controlOf(node))
      collect(childrenOf(node) ?? [])
    }
  }
  collect(left)
  cut.delete(undefined)
  if (cut.size === 0) return [left, right] as const
  const isCut = (node: InlineNode) => cut.has(controlOf(node))
  const whole = mapNodes(left, (node) => (isCut(node) ? { ...node, id: node.id.replace(/-left$/, '') } : node))
  return [whole, unwrapNodes(right, isCut)] as const
}

/** A paragraph whose end isn't struck any more. */
function withoutDeletion({ markRevision: mark, ...rest }: ParagraphBlock): ParagraphBlock {
  return { ...rest, ...(mark?.insertion && { markRevision: mark.insertion }) }
}

/** A line above or below a drop capital is none itself. */
function withoutCapital<Paragraph extends Pick<ParagraphBlock, '__frame'>>(paragraph: Paragraph): Paragraph {
  return paragraph.__frame?.['w:dropCap'] ? { ...paragraph, __frame: undefined } : paragraph
}

function withoutOutline(paragraph: ParagraphBlock): ParagraphBlock {
  const { outlineLevel: _, ...rest } = paragraph
  return rest
}

/** Whether the field of a generated list ends in a paragraph: what is written behind it is no part of the list. */
const opensField = (node: InlineNode): boolean =>
  node.type === 'field' || (node as MarkerNode).fieldCharType === 'begin'

const closesGeneratedList = ({ generatedList, children }: ParagraphBlock): boolean =>
  generatedList !== undefined &&
  children.some(
    (node) =>
      (node as MarkerNode).fieldCharType === 'end' ||
      (node.type === 'field' && node.instruction === generatedList.instruction),
  )

/** The mark behind a generated list stays with the first half. */
function withoutListEnd(paragraph: ParagraphBlock): ParagraphBlock {
  const { generatedListEnd: _, ...rest } = paragraph
  return rest
}

interface CellAround {
  readonly table: TableBlock
  readonly row: TableRow
  readonly cell: TableCell
}

function cellInside(table: TableBlock, id: string): CellAround | undefined {
  for (const row of table.rows) {
    for (const cell of row.cells) {
      if (cell.blocks.some((block) => block.id === id)) return { table, row, cell }
      for (const inner of cell.blocks) {
        const found = inner.type === 'table' ? cellInside(inner, id) : undefined
        if (found) return found
      }
    }
  }
  return undefined
}
