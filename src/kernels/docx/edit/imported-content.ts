import {
  type CellOfLine,
  adoptedList,
  changesOfMark,
  childrenOf,
  type CommentReply,
  type ContentControl,
  type GeneratedListMembership,
  type InlineNode,
  looksAlike,
  type MarkRevision,
  type NumberingDefinition,
  type ParagraphBlock,
  paragraphsOf,
  projectDocumentTableStyles,
  resolveTableStyle,
  type SectionBreakBlock,
  type SourceKeys,
  stableStringify,
  type TableBlock,
  type TextFormat,
  withDeletion,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordNote,
  type WordSection,
  type WordStyle,
  type WordTableStyle,
} from '@/word/model'
import { takenLists } from '../lists/taken-lists'
import type { DocumentEdit } from './document-edit'
import { waitingName } from './moved-bookmarks'
import { sharedSides } from './section-breaks'
import { withSourceLook } from './source-look'

/** Where a node stood in its own package says nothing in this one. */
function withoutSource<Node extends object>(node: Node): Node {
  const {
    sourcePath: _,
    sourceParaId: __,
    sourceId: ___,
    sourceAnchors: ____,
    relationshipId: _____,
    svgRelationshipId: ______,
    partPath: _______,
    ...rest
  } = node as Node & Record<string, unknown>
  return rest as unknown as Node
}

/** What tables look like by a style, with all that it inherits. */
function lookOfTables(styles: readonly WordTableStyle[], id?: string): string {
  const names = { id: undefined, name: undefined, basedOn: undefined, isDefault: undefined }
  const places = { builtIn: undefined, quickStyle: undefined }
  const style = resolveTableStyle(styles, id)
  // Styles from files say the lines of their cells for the table, too.
  const own = Object.entries(style?.tableCss ?? {}).filter(([name, value]) => style?.cellCss?.[name] !== value)
  return stableStringify({ ...style, tableCss: Object.fromEntries(own), ...names, ...places })
}

function ownCell({ id, table }: CellOfLine): CellOfLine {
  const rows = table.rows.map((row) => ({ ...withoutSource(row), cells: row.cells.map(withoutSource) }))
  return { id, table: { ...withoutSource(table), rows } }
}

/** A note's text for its copy: changes in it are decided, and nothing that stands for one place is in it twice. */
export function withOwnText(note: WordNote): WordNote {
  const body = note.body?.map((paragraph) => {
    const { changes: _, controls: __, cells, ...line } = paragraph
    const runs = line.runs.flatMap((one) => {
      const { revision, controls: ___, comments: ____, ...run } = one
      return revision?.type === 'delete' ? [] : [run]
    })
    return { ...line, runs, ...(cells && { cells: cells.map(ownCell) }) }
  })
  return { ...note, ...(body && { body }) }
}

/**
 * A style with all that it says by saying nothing. One without a base would otherwise take the other document's defaults as
 * soon as somebody opens the file.
 */
function standingAlone(style: WordStyle): WordStyle {
  if (style.basedOn !== undefined || style.type === 'character') return style
  const { paragraphFormat = {}, textFormat = {} } = style
  const hasLines = paragraphFormat.lineSpacing !== undefined || paragraphFormat.__docxStyleLineHeightRule !== undefined
  return {
    ...style,
    paragraphFormat: { spaceBeforePt: 0, spaceAfterPt: 0, ...(!hasLines && { lineSpacing: 1 }), ...paragraphFormat },
    textFormat: { ...(!textFormat.fontFamily && { fontFamily: 'Times New Roman' }), ...textFormat },
  }
}

/** A style by its look alone, whatever it and its relatives are called here. */
const withoutRelatives = (style: WordStyle): WordStyle => ({
  ...style,
  id: '',
  name: style.name.replace(/ \(Imported\)$/, ''),
  basedOn: undefined,
  nextStyleId: undefined,
  linkedStyleId: undefined,
})

/** Gives a new name to each old one that is asked for. */
class Names {
  private readonly known = new Map<string, string>()
  constructor(private readonly make: (old: string) => string) {}

  of(old: string): string {
    let name = this.known.get(old)
    if (name === undefined) this.known.set(old, (name = this.make(old)))
    return name
  }
}

/** What a piece of text stands in, and what belongs to it beside the text. */
export type ImportSource = Pick<
  WordDocument,
  | 'blocks'
  | 'styles'
  | 'tableStyles'
  | 'numberingDefinitions'
  | 'footnotes'
  | 'endnotes'
  | 'comments'
  | 'revisions'
  | 'contentControls'
>

export interface ImportRules {
  /** Section breaks stand only at the top level of a body. */
  readonly keepsSections?: boolean
  /** The section here that they come into. */
  readonly section?: WordSection
  /** Tables take this document's styles where both have one of a name. */
  readonly keepsTableStyles?: boolean
  /**
   * A pasted piece, which takes this document's styles where both have one of a name, and loses what its source has no
   * record of. "here" comes from this document: what went out of it comes back under its old name.
   */
  readonly pasted?: 'here' | 'elsewhere'
  /** Those of its blocks whose words join a text that stands here, and look like it. Others look as in their document. */
  readonly joining?: ReadonlySet<string>
}

/** A section as it comes into another document, with the headers there: in them stand the words across the page, too. */
export function withHeadersOf(there: WordSection | undefined, section: WordSection): WordSection {
  const { header: _, footer: __, watermark: ___, ...setup } = section
  return { ...setup, ...sharedSides(there), ...(there?.watermark !== undefined && { watermark: there.watermark }) }
}

/**
 * The content of another document, made to fit into this one: under new ids, with its styles and lists beside this
 * document's, and with its notes, comments and controls. Making it adds these records; the blocks are for the caller to
 * place.
 */
export class ImportedContent {
  readonly blocks: readonly WordBlock[]
  /** The sections that the section breaks among the blocks begin. */
  readonly sections: readonly WordSection[]

  private readonly styles: Names
  private readonly tableStyles: Names
  private readonly lists: Names
  private readonly bookmarks: Names
  private readonly notes: Names
  private readonly comments: Names
  private readonly revisions: Names
  private readonly controls: Names
  private readonly groups: Names
  private readonly stylesBefore: readonly WordStyle[]
  /** All blocks, rows, cells and nodes by their old ids. */
  private readonly ids = new Map<string, string>()
  /** Names of bookmarks that are in use, in small letters. */
  private readonly taken = new Set<string>()
  /** Notes that the text refers to already. */
  private readonly noted = new Set<string>()
  /** Comments and controls that stand in the text already. */
  private readonly marked = new Set<string>()

  constructor(
    private readonly edit: DocumentEdit,
    private readonly source: ImportSource,
    private readonly rules: ImportRules = {},
  ) {
    const { ids } = edit
    const { taken } = this
    this.stylesBefore = edit.get('styles')
    const collect = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        if (node.type === 'bookmark') taken.add(node.name.toLowerCase())
        else if (node.type === 'footnoteReference') this.noted.add(node.footnoteId)
        else if (node.type === 'endnoteReference') this.noted.add(node.endnoteId)
        else if (node.type === 'commentAnchor') this.marked.add(node.commentId)
        else if (node.type === 'inlineGroup' && node.contentControlId) this.marked.add(node.contentControlId)
        collect(childrenOf(node) ?? [])
      }
    }
    for (const paragraph of paragraphsOf(edit.document)) collect(paragraph.children)
    this.bookmarks = new Names((name) => {
      if (this.isOwn) return name
      let free = name
      for (let more = 1; taken.has(free.toLowerCase()); more++) free = `${name.slice(0, 36)}_${more}`
      taken.add(free.toLowerCase())
      return free
    })
    this.styles = new Names((id) => this.takeStyle(id))
    this.tableStyles = new Names((id) => this.takeTableStyle(id))
    this.lists = new Names((id) => this.takeList(id))
    this.notes = new Names((id) => this.takeNote(id))
    this.comments = new Names((id) => this.takeComment(id))
    this.revisions = new Names((id) => this.takeRevision(id))
    this.controls = new Names((id) => {
      const known = this.isOwn ? edit.get('contentControls').find((one) => one.id === id) : undefined
      // Its text went a moment ago, and comes back now.
      const isLeft = known?.inlineNodeId !== undefined && !this.marked.has(id)
      if (isLeft) {
        const others = edit.get('contentControls').filter((one) => one !== known)
        edit.set('contentControls', others)
      }
      return this.isOwn && (!known || isLeft) ? ids.control(id) : ids.control()
    })
    this.groups = new Names(() => ids.next('group'))
    this.blocks = this.copyBlocks(source.blocks, true)
    this.sections = this.blocks.flatMap((block) => (block.type === 'sectionBreak' ? [block.section] : []))
    this.takeControls()
    this.finishRevisions()
  }

  /** Whether the content has been in this document before. */
  private get isOwn(): boolean {
    return this.rules.pasted === 'here'
  }

  /** A bookmark's name stands for one place in its document. */
  private freeName(name: string): string | undefined {
    const isTaken = (one: string) => this.taken.has(one.toLowerCase())
    if (!isTaken(name)) return name
    const waiting = waitingName(this.edit.document, name)
    return waiting === undefined || isTaken(waiting) ? undefined : waiting
  }

  /** Where a node stood in its own package says nothing in another one. Markdown has its own text there. */
  private withoutSource<Node extends object>(node: Node): Node {
    if (this.isOwn) return node
    const { sourcePath } = node as SourceKeys
    const isText = sourcePath !== undefined && !/^body-|\.xml/i.test(sourcePath)
    return isText ? { ...withoutSource(node), sourcePath } : withoutSource(node)
  }

  /** Notes what a node is called from now on. */
  private newId(old: string, made: string): string {
    this.ids.set(old, made)
    return made
  }

  /** Whether what a style is based on is the same there and here, in all that is seen. */
  private hasSameBase(there: WordStyle, here: WordStyle): boolean {
    const visited = new Set<WordStyle>()
    let [one, other] = [there, here]
    while (!visited.has(one)) {
      visited.add(one)
      const { basedOn } = one
      const base = this.source.styles.find(({ id }) => id === basedOn)
      const own = this.edit.get('styles').find(({ id }) => id === other.basedOn)
      if (!base || !own) return base === own
      if (!looksAlike(withoutRelatives(standingAlone(own)), withoutRelatives(standingAlone(base)))) return false
      ;[one, other] = [base, own]
    }
    return true
  }

  private takeStyle(id: string): string {
    const { edit, source } = this
    const found = source.styles.find((one) => one.id === id)
    if (!found) return id
    const style = standingAlone(found)
    const known = edit.get('styles').find((one) => one.id === id)
    const isAlike = ({ name, type }: WordStyle) => name === style.name && type === style.type
    const own = this.rules.pasted && (known ?? edit.get('styles').find(isAlike))
    if (own) return own.id
    if (known && looksAlike(standingAlone(known), style) && this.hasSameBase(found, known)) return id
    const byId = new Map(edit.get('styles').map((one) => [one.id, one]))
    let free = id
    for (let more = 1; byId.has(free); more++) {
      free = more === 1 ? `${id}-imported` : `${id}-imported-${more}`
      // It came with another document like this one.
      const copy = byId.get(free)
      const isCopy = copy && looksAlike(withoutRelatives(copy), withoutRelatives(style))
      if (isCopy && style.listId === undefined && this.hasSameBase(found, copy)) return free
    }
    const { builtIn, ...rest } = style
    const added: WordStyle =
      free === id ? style : { ...rest, id: free, name: `${style.name} (Imported)`, ...(builtIn && { builtIn: false }) }
    edit.set('styles', [...edit.get('styles'), added])
    edit.affected.add(`style:${free}`)
    // Its relatives may refer to each other in a circle, so they follow once this one has its name.
    this.waiting.push(free)
    return free
  }

  private readonly waiting: string[] = []

  private style(id: string): string {
    const name = this.styles.of(id)
    while (this.waiting.length > 0) {
      const next = this.waiting.pop()!
      const { basedOn, nextStyleId, linkedStyleId, listId, ...rest } = this.edit
        .get('styles')
        .find((one) => one.id === next)!
      const style: WordStyle = {
        ...rest,
        ...(basedOn !== undefined && { basedOn: this.styles.of(basedOn) }),
        ...(nextStyleId !== undefined && { nextStyleId: this.styles.of(nextStyleId) }),
        ...(linkedStyleId !== undefined && { linkedStyleId: this.styles.of(linkedStyleId) }),
        ...(listId !== undefined && { listId: this.lists.of(listId) }),
      }
      this.edit.set(
        'styles',
        this.edit.get('styles').map((one) => (one.id === next ? style : one)),
      )
    }
    return name
  }

  private takeTableStyle(id: string): string {
    const { edit, source } = this
    const style = source.tableStyles.find((one) => one.id === id)
    const all = edit.get('tableStyles')
    const isKnown = (name: string) => all.some((one) => one.id === name)
    if (!style || (this.rules.keepsTableStyles && isKnown(id))) return id
    const look = lookOfTables(source.tableStyles, id)
    let free = id
    for (let more = 1; isKnown(free); more++) {
      // An earlier piece of that document may have brought it.
      if (lookOfTables(all, free) === look) return free
      free = `${id}-imported${more === 1 ? '' : `-${more}`}`
    }
    const { basedOn, isDefault: _, ...rest } = style
    const renamed = free !== id && { name: `${style.name} (Imported)`, builtIn: false }
    const base = basedOn === undefined || basedOn === id ? {} : { basedOn: this.tableStyles.of(basedOn) }
    edit.set('tableStyles', [...edit.get('tableStyles'), { ...rest, ...base, ...renamed, id: free }])
    edit.affected.add(`table-style:${free}`)
    return free
  }

  /** That of the source's tables without a style, where it looks otherwise than this document's. */
  private usualTableStyle(): string | undefined {
    const { edit, source, rules } = this
    const usual = source.tableStyles.findLast(({ isDefault }) => isDefault)
    if (!usual || rules.keepsTableStyles) return undefined
    const isSame = lookOfTables(source.tableStyles, usual.id) === lookOfTables(edit.get('tableStyles'))
    return isSame ? undefined : usual.id
  }

  /** Number "0" means no list. */
  private listOf(id: string): string {
    return id === '0' ? id : this.lists.of(id)
  }

  private readonly abstractIds = new Map<string, string>()

  private takeList(id: string): string {
    const definition = this.source.numberingDefinitions.find((one) => one.id === id)
    if (!definition) return id
    const all: readonly NumberingDefinition[] = this.edit.get('numberingDefinitions')
    const own = this.listOfKnownStyle(definition)
    if (own) return own.id
    const added = adoptedList(takenLists(this.edit), definition, this.abstractIds)
    this.edit.set('numberingDefinitions', [...all, added])
    this.edit.affected.add(`numbering:${added.id}`)
    return added.id
  }

  /** The list by which a style numbers its paragraphs in both documents: they go on counting, and so do others in it. */
  private listOfKnownStyle({ id, levels }: NumberingDefinition): NumberingDefinition | undefined {
    const numbered = this.source.styles.filter(({ listId }) => listId === id)
    const known = this.stylesBefore.find(
      ({ name, type, listId }) =>
        listId !== undefined && numbered.some((style) => style.name === name && style.type === type),
    )
    const own = known && this.edit.get('numberingDefinitions').find((one) => one.id === known.listId)
    return own && stableStringify(own.levels) === stableStringify(levels) ? own : undefined
  }

  private body<Holder extends Pick<WordNote, 'body'>>(holder: Holder): Holder {
    if (!holder.body) return holder
    const body = holder.body.map((line) => ({
      ...line,
      ...(line.styleId !== undefined && { styleId: this.style(line.styleId) }),
      ...(line.listId !== undefined && { listId: this.listOf(line.listId) }),
      ...(line.cells && { cells: line.cells.map(({ id, table }) => ({ id, table: this.styledTable(table) })) }),
      runs: line.runs.map((run) => this.styled(run)),
    }))
    return { ...holder, body }
  }

  private styledTable(table: TableBlock): TableBlock {
    const style = table.styleId ?? this.usualTableStyle()
    return style === undefined ? table : { ...table, styleId: this.tableStyles.of(style) }
  }

  /** Letters or a mark with the character style as it is called here. */
  private styled<Letters extends { readonly format?: TextFormat }>(letters: Letters): Letters {
    const { characterStyleId, ...format } = letters.format ?? {}
    return characterStyleId
      ? { ...letters, format: { ...format, characterStyleId: this.style(characterStyleId) } }
      : letters
  }

  /** The record of a note; that of this document serves copies that came without. */
  private noteOf(id: string) {
    return this.source.footnotes.find((one) => one.id === id) ?? this.source.endnotes.find((one) => one.id === id)
  }

  private takeNote(id: string): string {
    const { edit } = this
    const isGone = this.isOwn && !this.noted.has(id)
    const isKept = isGone && [...edit.get('footnotes'), ...edit.get('endnotes')].some((one) => one.id === id)
    const made = isGone ? id : edit.ids.next('created')
    for (const key of ['footnotes', 'endnotes'] as const) {
      const note = isKept ? undefined : this.source[key].find((one) => one.id === id)
      if (note) edit.set(key, [...edit.get(key), this.body(isGone ? note : { ...withOwnText(note), id: made })])
    }
    edit.affected.add(made)
    return made
  }

  private takeComment(id: string): string {
    const { edit } = this
    const comment = this.source.comments.find((one) => one.id === id)
    if (comment && this.isOwn && !this.marked.has(id)) {
      const others = edit.get('comments').filter((one) => one.id !== id)
      edit.set('comments', [...others, comment])
      edit.affected.add(id)
      return id
    }
    const made = edit.ids.next('created')
    if (!comment) return made
    const fresh = <Comment extends CommentReply>(one: Comment, as: string): Comment => {
      const { sourceId: _, durableId: __, externalId: ___, ...rest } = one
      return this.body({ ...rest, id: as }) as Comment
    }
    const replies = comment.replies?.map((reply) => fresh(reply, edit.ids.next('created')))
    edit.set('comments', [...edit.get('comments'), { ...fresh(comment, made), ...(replies && { replies }) }])
    edit.affected.add(made)
    return made
  }

  private readonly revisionRecords: { readonly old: string; readonly id: string }[] = []

  private takeRevision(old: string): string {
    const { edit, isOwn } = this
    const id = isOwn && !edit.get('revisions').some((one) => one.id === old) ? old : edit.ids.next('revision')
    this.revisionRecords.push({ old, id })
    return id
  }

  /** Once all blocks have their names. */
  private finishRevisions(): void {
    const added = this.revisionRecords.flatMap(({ old, id }) => {
      const record = this.source.revisions.find((one) => one.id === old)
      if (!record) return []
      const { blockId, table, structure: _, ...rest } = record
      const inTable = table && {
        tableId: this.ids.get(table.tableId) ?? table.tableId,
        ...(table.rowId !== undefined && { rowId: this.ids.get(table.rowId) ?? table.rowId }),
        ...(table.cellId !== undefined && { cellId: this.ids.get(table.cellId) ?? table.cellId }),
        ...(table.property !== undefined && { property: table.property }),
      }
      const at = blockId === undefined ? undefined : this.ids.get(blockId)
      return [{ ...rest, id, ...(at !== undefined && { blockId: at }), ...(inTable && { table: inTable }) }]
    })
    if (added.length > 0) this.edit.set('revisions', [...this.edit.get('revisions'), ...added])
  }

  /** Whether a tracked change stays one. Tracked itself, what comes in is new as a whole. */
  private keepsChange(id: string | undefined): boolean {
    if (this.edit.isTracked || id === undefined) return false
    return !this.rules.pasted || this.source.revisions.some((one) => one.id === id)
  }

  private takeControls(): void {
    const present = (ids: readonly string[] | undefined) => ids?.flatMap((id) => this.ids.get(id) ?? [])
    const hasRecord = (id: string) => this.source.contentControls.some((control) => control.id === id)
    const added = this.source.contentControls.flatMap((control): ContentControl[] => {
      const { id, parentId, blockIds, rootBlockIds, rowIds, inlineNodeId, ...rest } = control
      const node = inlineNodeId === undefined ? undefined : this.ids.get(inlineNodeId)
      const covered = present(blockIds)
      if (inlineNodeId === undefined ? !covered?.length : node === undefined) return []
      return [
        {
          ...rest,
          id: this.controls.of(id),
          ...(parentId !== undefined && hasRecord(parentId) && { parentId: this.controls.of(parentId) }),
          ...(covered && { blockIds: covered }),
          ...(rootBlockIds && { rootBlockIds: present(rootBlockIds)! }),
          ...(rowIds && { rowIds: present(rowIds)! }),
          ...(node !== undefined && { inlineNodeId: node }),
        },
      ]
    })
    if (added.length > 0) this.edit.set('contentControls', [...this.edit.get('contentControls'), ...added])
  }

  private list({ titleBlockId, ...list }: GeneratedListMembership): GeneratedListMembership {
    const title = titleBlockId === undefined ? undefined : this.ids.get(titleBlockId)
    return { ...list, id: this.groups.of(list.id), ...(title !== undefined && { titleBlockId: title }) }
  }

  private copyBlocks(blocks: readonly WordBlock[], isTop = false): WordBlock[] {
    return blocks.flatMap((block): WordBlock[] => {
      const { generatedListEnd, ...own } = this.withoutSource(block)
      const isOpen = generatedListEnd === undefined || this.rules.pasted !== undefined
      const end = isOpen ? {} : { generatedListEnd: this.groups.of(generatedListEnd) }
      if (own.type === 'paragraph') return [{ ...this.paragraph(own), ...end }]
      if (own.type === 'table') return [{ ...this.table(own), ...end }]
      const id = this.newId(own.id, this.edit.ids.block('insert'))
      if (own.type === 'opaque') return [{ ...own, ...end, id }]
      return this.rules.keepsSections && isTop ? [{ ...own, ...end, id, section: this.section(own) }] : []
    })
  }

  private section({ section }: SectionBreakBlock): WordSection {
    const { clientKey: _, ...rest } = section
    const id = this.edit.ids.next('created')
    if (!this.rules.pasted) return { ...rest, id }
    const { propertyRevision: __, ...setup } = rest
    return { ...(this.isOwn ? setup : withHeadersOf(this.rules.section, setup)), id }
  }

  /** What the styles of tables say to the paragraphs in them. */
  private inTables: ReadonlyMap<string, ParagraphBlock> | undefined

  private asInSource(block: ParagraphBlock): ParagraphBlock {
    const { source, rules, edit } = this
    if (rules.pasted !== 'elsewhere' || rules.joining?.has(block.id)) return block
    this.inTables ??= new Map(paragraphsOf(projectDocumentTableStyles(source)).map((one) => [one.id, one]))
    const nameOf = (id: string) => this.style(id)
    // What it is called here may have to be brought here first.
    nameOf(block.styleId ?? 'Normal')
    return withSourceLook(
      block,
      { there: source.styles, here: edit.get('styles'), nameOf },
      this.inTables.get(block.id),
    )
  }

  private paragraph(original: ParagraphBlock): ParagraphBlock {
    const block = this.asInSource(original)
    const { styleId = 'Normal', listId, generatedList, numbering: _, ...marked } = block
    const { markRevision, markFormatRevision, propertyRevision, sourceParaId: __, ...rest } = marked
    const id = this.newId(block.id, this.edit.ids.paragraph())
    const style = this.style(styleId)
    return {
      ...rest,
      id,
      ...((block.styleId !== undefined || style !== 'Normal') && { styleId: style }),
      ...(listId !== undefined && { listId: this.listOf(listId) }),
      ...(generatedList && { generatedList: this.list(generatedList) }),
      ...this.keptMark('markRevision', markRevision),
      ...(markFormatRevision &&
        this.keepsChange(markFormatRevision.id) && { markFormatRevision: this.revised(markFormatRevision) }),
      ...(propertyRevision &&
        this.keepsChange(propertyRevision.id) && { propertyRevision: this.revised(propertyRevision) }),
      children: this.copyNodes(block.children),
    }
  }

  /** The changes of a paragraph mark, row or cell that come along, as the member that holds them. */
  private keptMark<Key extends string>(key: Key, mark: MarkRevision | undefined): Partial<Record<Key, MarkRevision>> {
    const [first, last] = changesOfMark(mark).flatMap((one) => (this.keepsChange(one.id) ? [this.revised(one)] : []))
    const kept = last ? withDeletion(first, last) : first
    return kept ? ({ [key]: kept } as Record<Key, MarkRevision>) : {}
  }

  private revised<Mark extends { readonly id: string }>(mark: Mark): Mark {
    return { ...mark, id: this.revisions.of(mark.id) }
  }

  private table(block: TableBlock): TableBlock {
    const { edit } = this
    const { propertyRevision, styleId, ...table } = block
    const id = this.newId(block.id, edit.ids.block('insert'))
    const style = styleId ?? this.usualTableStyle()
    return {
      ...table,
      id,
      ...(style !== undefined && { styleId: this.tableStyles.of(style) }),
      ...(propertyRevision &&
        this.keepsChange(propertyRevision.id) && { propertyRevision: this.revised(propertyRevision) }),
      rows: block.rows.map(({ revision, propertyRevision: change, ...row }) => ({
        ...this.withoutSource(row),
        id: this.newId(row.id, edit.ids.next('created')),
        ...this.keptMark('revision', revision),
        ...(change && this.keepsChange(change.id) && { propertyRevision: this.revised(change) }),
        cells: row.cells.map(({ revision: mark, propertyRevision: format, ...cell }) => ({
          ...this.withoutSource(cell),
          id: this.newId(cell.id, edit.ids.next('created')),
          ...this.keptMark('revision', mark),
          ...(format && this.keepsChange(format.id) && { propertyRevision: this.revised(format) }),
          blocks: this.copyBlocks(cell.blocks),
        })),
      })),
    }
  }

  private copyNodes(nodes: readonly InlineNode[]): InlineNode[] {
    return nodes.flatMap((node): InlineNode[] => {
      const id = this.newId(node.id, this.edit.ids.next('insert'))
      const own = { ...this.withoutSource(node), id }
      switch (own.type) {
        case 'text':
          return [this.styled(own)]
        case 'footnoteReference':
          if (this.rules.pasted && !this.noteOf(own.footnoteId)) return []
          return [{ ...this.styled(own), footnoteId: this.notes.of(own.footnoteId) }]
        case 'endnoteReference':
          if (this.rules.pasted && !this.noteOf(own.endnoteId)) return []
          return [{ ...this.styled(own), endnoteId: this.notes.of(own.endnoteId) }]
        case 'inlineDrawing':
          return [{ ...own, elements: own.elements.map((element) => this.element(element)) }]
        case 'commentAnchor':
          if (this.rules.pasted && !this.source.comments.some((one) => one.id === own.commentId))
            return this.copyNodes(own.children)
          return [{ ...own, commentId: this.comments.of(own.commentId), children: this.copyNodes(own.children) }]
        case 'bookmark': {
          const children = this.copyNodes(own.children)
          // Zones belong to the document that they were made in.
          if (!this.isOwn && /^_zone_/i.test(own.name)) return children
          const name = this.isOwn ? this.freeName(own.name) : this.bookmarks.of(own.name)
          return name === undefined ? children : [{ ...own, name, children }]
        }
        case 'hyperlink': {
          const { anchor, url } = own
          const target = anchor ?? (url?.startsWith('#') ? url.slice(1) : undefined)
          const { url: _, ...rest } = own
          const children = this.copyNodes(own.children)
          return [target ? { ...rest, anchor: this.bookmarks.of(target), children } : { ...own, children }]
        }
        case 'field': {
          const { target, instruction } = own
          const children = this.copyNodes(own.children)
          const next = target === undefined ? undefined : this.bookmarks.of(target)
          if (next === undefined || next === target) return [{ ...own, children }]
          return [{ ...own, target: next, instruction: instruction.replace(target!, () => next), children }]
        }
        case 'revision': {
          const children = this.copyNodes(own.children)
          if (!this.keepsChange(own.revisionId)) return own.changeType === 'delete' ? [] : children
          return [{ ...own, revisionId: this.revisions.of(own.revisionId), children }]
        }
        case 'inlineGroup': {
          const { contentControlId, ...rest } = own
          if (contentControlId !== undefined) {
            const children = this.copyNodes(own.children)
            const hasRecord = this.source.contentControls.some((one) => one.id === contentControlId)
            if (this.rules.pasted && !hasRecord) return children
            return [{ ...rest, contentControlId: this.controls.of(contentControlId), children }]
          }
          // Marks of ranges pair with others of their own package; the pieces of a field say all themselves.
          const isCode = !this.rules.pasted && /^(complexField|instruction)$/.test(own.sourceType ?? '')
          if (own.children.length === 0 && !isCode) return []
          return [{ ...rest, children: this.copyNodes(own.children) }]
        }
        default:
          return [own]
      }
    })
  }

  private element(element: WordDrawingElement): WordDrawingElement {
    const { textBlocks, __runningFieldTextBlocks: _, ...rest } = this.withoutSource(element)
    return textBlocks ? { ...rest, textBlocks: this.copyBlocks(textBlocks) } : rest
  }
}
