/*
 * Carries out the commands that insert, change, refresh and remove fields, cross-references and
 * captions. A command first becomes a field code, the field is put into the text with a
 * provisional result, and updateFields then works out the real one from the document as it stands.
 * References point at bookmarks, which are made on demand, and a caption is a paragraph or box
 * whose bookmarks enclose its label, number and text. Order matters: bookmarks must exist before
 * the code that names them, and numbers must be settled before the references that repeat them.
 * Nodes are replaced and not changed in place, so they are looked up again by id after each step.
 */
import { KernelFailure } from '@/kernels/frame'
import { beginsRightToLeft } from '@/text/scripts'
import {
  FieldResults,
  bookmarkOffsets,
  captionParts,
  collectGeneratedLists,
  type DocxCommand,
  type FieldNode,
  fieldOfRun,
  fieldTypeOf,
  findInlineNode,
  formulaOf,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterVariant,
  type InlineNode,
  inlineLength,
  inlineNodeLength,
  inlinePlainText,
  mapInlineNodes,
  mapNodes,
  mapShared,
  type ParagraphBlock,
  paragraphsOf,
  parseFieldInstruction,
  parseSeqInstruction,
  referenceCode,
  type ReferenceOptions,
  referredWords,
  REFERENCE_FIELD_TYPES,
  resolveParagraphFormats,
  resolveReferenceSource,
  type RichTextParagraph,
  type RichTextRun,
  sequenceFormatWord,
  type SequenceNumberFormat,
  type TextFormat,
  walkInlineNodes,
  withBoxedCaptions,
  type WordPosition,
} from '@/word/model'
import { besideObject, changeBoxedCaption, mapBoxedParagraphs } from '../edit/boxed-captions'
import type { DocumentEdit } from '../edit/document-edit'
import { styleNamed, unlinkList } from '../edit/generated-list'
import { formatOf } from '../edit/inline-edit'
import { deleteNode, findNode, replaceNode } from '../edit/inline-nodes'
import { hash } from '../read/context'
import { richTextOf } from '../read/rich-text'
import { changeField } from '../track/objects'
import { changeProperties } from '../track/properties'
import type { CommandFamily } from './family'
import { addBookmark } from './links'
import { setHeaderLines } from './sections'

/**
 * A double quote inside would end the argument early, so it becomes a single one: say "hi" turns
 * into "say 'hi'" with the outer quotes.
 */
const quoted = (text: string): string => `"${text.replaceAll('"', "'")}"`

/**
 * The field type is the first word of the code, so the instruction must not begin with a space:
 * "SEQ Table" gives SEQ. An empty text makes a field without children, which then has no format of
 * its own to hand on.
 */
function newField(edit: DocumentEdit, instruction: string, text: string, format: TextFormat): FieldNode {
  return {
    id: edit.ids.next('insert'),
    type: 'field',
    fieldType: instruction.split(/\s/, 1)[0]!,
    instruction,
    syntax: 'complex',
    children: text === '' ? [] : edit.textNodes(text, format),
  }
}

/**
 * Searches depth first, so a format inside a bookmark or link counts if it comes before the
 * others. The answer is undefined for an empty list.
 */
const firstFormat = (nodes: readonly InlineNode[]): TextFormat | undefined => {
  for (const node of nodes) {
    const format = formatOf(node) ?? ('children' in node ? firstFormat(node.children) : undefined)
    if (format) return format
  }
  return undefined
}

/** The field with another result, which keeps the looks of the one before; its first one looks as `usual`. */
function withResult(
  edit: DocumentEdit,
  field: FieldNode,
  text: string,
  missing = false,
  usual: TextFormat = {},
): FieldNode {
  // These three marks describe the former result and must not outlive it; missing is set again
  // below if it still holds.
  const { missing: _, dirty: __, cachedText: ___, ...rest } = field
  // With the same text the very same children array is kept. That preserves mixed formatting, and
  // updateFields relies on the identity to tell that nothing has changed.
  const isSame = inlinePlainText(field.children) === text
  const children = isSame ? field.children : edit.textNodes(text, firstFormat(field.children) ?? usual)
  return { ...rest, children, ...(missing && { missing }) }
}

/**
 * Brings the results of some fields up to date, but for locked ones and those of generated lists. Layout alone knows
 * `pages`, by field; without them a page stays as it was. First results look as `usual`.
 */
export function updateFields(
  edit: DocumentEdit,
  isMeant: (field: FieldNode) => boolean,
  pages?: ReadonlyMap<string, string>,
  usual: TextFormat = {},
): void {
  // The results are worked out from the document as it is at this moment. Fields that depend on
  // other fields therefore need a second call after the first has been applied.
  const results = new FieldResults(edit.document)
  const { selection } = edit
  // Changes are gathered during the walk and applied after it, so the tree being walked stays the
  // same throughout.
  const changed: FieldNode[] = []
  const boxed = new Map<string, string>()
  walkInlineNodes(withBoxedCaptions(edit.blocks).blocks, (node, paragraph) => {
    if (node.type !== 'field' || node.locked || paragraph.generatedList || !isMeant(node)) return
    const page = pages?.get(node.id)
    // A result from the document wins; the page handed in is used only where there is none. With
    // neither, the field is left alone.
    const result = results.of(node) ?? (page === undefined ? undefined : { text: page })
    if (!result) return
    const next = withResult(edit, node, result.text, result.missing, usual)
    // The text may be the same while the target has vanished or come back, so the missing mark is
    // compared as well.
    if (next.children === node.children && Boolean(next.missing) === Boolean(node.missing)) return
    changed.push(next)
    // A paragraph that is not among the blocks of the body comes from the box of a caption, and
    // has to be written back through that box.
    if (!edit.blocks.find(paragraph.id)) boxed.set(node.id, paragraph.id)
  })
  for (const next of changed) {
    const caption = boxed.get(next.id)
    // The position is looked up for each field in turn, since an earlier result of another length
    // shifts what stands behind it.
    if (caption === undefined) replaceNode(edit, findNode(edit, next.id, 'Field', 'field'), [next])
    else changeBoxedCaption(edit, caption, (text) => mapNodes(text, (node) => (node.id === next.id ? next : node)))
  }
  // A refresh must not move the caret, whatever the replacements above did to it.
  edit.selection = selection
}

/**
 * The same for fields in notes, headers and footers. A header stands on many pages: what depends on the place of its field
 * stays as it was.
 */
export function updateSideFields(edit: DocumentEdit, isMeant: (field: FieldNode) => boolean): void {
  const results = new FieldResults(edit.document)
  const textOf = (field: FieldNode, noteId?: string) => {
    if (field.locked || !isMeant(field) || formulaOf(field)) return undefined
    // A style reference or a relative position depends on where the field stands. Within the lines
    // of a note that place is known by the note id, in headers and footers it is not. inNode
    // passes no id, so such fields in drawings and tables are left as they were, also inside
    // notes.
    const isPlaced = field.fieldType === 'STYLEREF' || parseFieldInstruction(field.instruction).relativePosition
    return noteId === undefined && isPlaced ? undefined : results.of(field)?.text
  }
  /** Those of tables and text boxes are nodes like in the body. */
  const inNode = (node: InlineNode): InlineNode => {
    if (node.type === 'inlineDrawing') {
      // Sharing is kept on every level: if no text block changes, the element, the list and the
      // node come back as the same objects, and callers compare by identity.
      const elements = mapShared(node.elements, (element) => {
        const textBlocks = element.textBlocks && mapInlineNodes(element.textBlocks, inNode)
        return textBlocks === element.textBlocks ? element : { ...element, textBlocks: textBlocks! }
      })
      return elements === node.elements ? node : { ...node, elements }
    }
    const text = node.type === 'field' ? textOf(node) : undefined
    return node.type !== 'field' || text === undefined || text === inlinePlainText(node.children)
      ? node
      : withResult(edit, node, text)
  }
  const inLines = <Line extends RichTextParagraph | HeaderFooterMarkup>(lines: readonly Line[], noteId?: string) => {
    const inRuns = <Run extends RichTextRun | HeaderFooterRun>(runs: readonly Run[]) =>
      mapShared(runs, (run) => {
        if (run.type === 'object') {
          const node = inNode(run.node)
          return node === run.node ? run : ({ ...run, node } as Run)
        }
        if (!('field' in run) || !run.field) return run
        // The field of a run is not a node, so one is made for the lookup alone. Only the text of
        // the run is taken over from the result.
        const text = textOf(fieldOfRun(run.field, noteId ?? '', []), noteId)
        return text === undefined || text === run.text ? run : { ...run, text }
      })
    return mapShared(lines, (line) => {
      const { table } = line as HeaderFooterMarkup
      // A line without a table gives undefined on both sides and goes on to its runs, as does one
      // whose table is unchanged.
      const [renewed] = table ? mapInlineNodes([table], inNode) : []
      if (renewed !== table) return { ...line, table: renewed }
      const runs = inRuns<RichTextRun | HeaderFooterRun>(line.runs)
      // Header and footer lines can hold their runs a second time as markup. Both are renewed, or
      // the two would disagree about the text.
      const markup = 'markup' in line && line.markup ? inRuns(line.markup) : undefined
      const isSame = runs === line.runs && (markup === undefined || markup === (line as HeaderFooterMarkup).markup)
      return isSame ? line : { ...line, runs, ...(markup && { markup }) }
    })
  }
  for (const list of ['footnotes', 'endnotes'] as const) {
    const notes = edit.get(list)
    const next = mapShared(notes, (note) => {
      const body = note.body && inLines(note.body, note.id)
      // The plain text of a note repeats its body, so it is derived anew whenever the body
      // changes. A note without a body is returned as it is.
      return body === note.body ? note : { ...note, text: richTextOf(body!), body }
    })
    if (next !== notes) edit.set(list, next)
  }
  for (const { id: sectionId, ...sides } of edit.get('sections')) {
    for (const kind of ['header', 'footer'] as const) {
      for (const variant of ['default', 'first', 'even'] as const) {
        const { content } = headerFooterVariant(sides[kind], variant)
        const next = content && inLines(content)
        // Writes a header or footer only if something in it changed. Where a variant has no
        // content, both sides are undefined and nothing is created.
        if (next !== content) setHeaderLines(edit, { sectionId, kind, variant }, next!)
      }
    }
  }
}

const SEQUENCE_BEHAVIOR: Readonly<Record<string, string>> = { next: '', repeat: ' \\c', hide: ' \\h' }

/**
 * Puts the format before the behaviour and the chapter last. Identifier "Table" with upperRoman
 * and a reset to 4 gives SEQ Table \* ROMAN \r 4; a reset without a number starts at 1. A
 * behaviour that is not in the table adds no switch.
 */
function sequenceInstruction(options: Readonly<Record<string, unknown>>): string {
  const { identifier, numberFormat = 'arabic', chapterLevel, behavior = 'next', resetTo } = options
  const format = sequenceFormatWord(numberFormat as SequenceNumberFormat)
  const chapter = chapterLevel === undefined ? '' : ` \\s ${Number(chapterLevel)}`
  const own = behavior === 'reset' ? ` \\r ${Number(resetTo ?? 1)}` : SEQUENCE_BEHAVIOR[String(behavior)]
  return `SEQ ${word(identifier)} \\* ${format}${own ?? ''}${chapter}`
}

/** What a field can't do without. */
function needed(value: unknown, what: string): string {
  // Null and undefined count as empty, and so does text of nothing but spaces. A valid value is
  // returned untrimmed; the number 0 passes as "0".
  const text = String(value ?? '')
  if (text.trim() === '') throw new KernelFailure('InvalidArgument', `The field needs ${what}.`)
  return text
}

/** A name as one word of an instruction. */
function word(name: unknown): string {
  const text = needed(name, 'a name').trim()
  // Only a name with white space needs quotes, so "My Table" is quoted and "Table" is not. In the
  // unquoted form double quotes are dropped, since one would open an argument.
  return /\s/.test(text) ? quoted(text) : text.replaceAll('"', '')
}

const STYLE_MODES: Readonly<Record<string, string>> = {
  number: ' \\n',
  paragraphNumber: ' \\r',
  paragraphNumberNoContext: ' \\n',
  paragraphNumberFullContext: ' \\w',
  position: ' \\p',
  last: ' \\l',
}

/**
 * The text is built before the value is tested, so an absent level may produce a switch with NaN
 * that is then thrown away. Zero and the empty string count as absent.
 */
const when = (value: unknown, text: string): string => (value ? text : '')
/**
 * Turns a value that is not a string into the empty string. The function updateSideFields has a
 * local one of the same name that does something else.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Field codes by the name of the field. */
const INSTRUCTIONS: Readonly<Record<string, (options: Readonly<Record<string, unknown>>) => string>> = {
  sequence: sequenceInstruction,
  tableEntry: ({ entryText, entryLevel, entryIdentifier }) =>
    `TC ${quoted(needed(entryText, 'an entryText'))}${when(entryIdentifier, ` \\f ${textOf(entryIdentifier)}`)}${when(entryLevel, ` \\l ${Number(entryLevel)}`)}`,
  indexEntry(options) {
    // Main and sub entry are joined by a colon, as in Tree:Oak. The filter drops an empty sub
    // entry, so no colon is left at the end.
    const entry = [needed(options.indexMain, 'an indexMain'), textOf(options.indexSub)].filter(Boolean).join(':')
    return [
      `XE ${quoted(entry)}`,
      when(options.indexCrossReference, ` \\t ${quoted(textOf(options.indexCrossReference))}`),
      when(options.indexPageRangeBookmark, ` \\r ${quoted(textOf(options.indexPageRangeBookmark))}`),
      when(options.indexBoldPageNumber, ' \\b'),
      when(options.indexItalicPageNumber, ' \\i'),
      when(options.indexYomi, ` \\y ${quoted(textOf(options.indexYomi))}`),
    ].join('')
  },
  authorityEntry(options) {
    // Either citation is enough; the check fails only if both are absent or blank.
    needed(options.longCitation || options.shortCitation, 'a longCitation or a shortCitation')
    return [
      'TA',
      when(options.longCitation, ` \\l ${quoted(textOf(options.longCitation))}`),
      when(options.shortCitation, ` \\s ${quoted(textOf(options.shortCitation))}`),
      when(options.category, ` \\c ${Number(options.category)}`),
      when(options.authorityBoldPageNumber, ' \\b'),
      when(options.authorityItalicPageNumber, ' \\i'),
    ].join('')
  },
  styleReference: ({ styleName, styleMode }) =>
    `STYLEREF ${quoted(needed(styleName, 'a styleName'))}${STYLE_MODES[textOf(styleMode)] ?? ''}`,
  documentProperty: ({ propertyName }) => `DOCPROPERTY ${quoted(needed(propertyName, 'a propertyName'))}`,
  page: () => 'PAGE',
  pageCount: () => 'NUMPAGES',
  sectionPages: () => 'SECTIONPAGES',
  // The picture here and in the time field has the shape of what cachedResult cuts from the date
  // in the settings. Whoever changes one has to change the other.
  date: () => 'DATE \\@ "yyyy-MM-dd"',
  time: () => 'TIME \\@ "HH:mm"',
}

/** What layout or the clock gives later. */
function cachedResult(edit: DocumentEdit, field: string): string {
  // The date is cut as ISO text: the first ten characters are the day, 11 to 16 hours and minutes.
  // Kinds that are not named here start empty and get their text from updateFields, if it has one.
  const { date } = edit.settings
  if (field === 'date') return date.slice(0, 10)
  if (field === 'time') return date.slice(11, 16)
  return ['page', 'pageCount', 'sectionPages'].includes(field) ? '1' : ''
}

function insertField(edit: DocumentEdit, at: WordPosition, instruction: string, cached: string): FieldNode {
  // The format at the insertion point is read before the field is there. It is also handed to
  // updateFields, because a field without a provisional text has no children whose looks could be
  // kept.
  const format = edit.typingFormat(edit.paragraph(at.blockId), at.offset)
  const field = newField(edit, instruction, cached, format)
  edit.insertInlines(at, [field])
  const caret = edit.selection!.focus
  updateFields(edit, (one) => one.id === field.id, undefined, format)
  // The update may have replaced the node with one of another length. The field is found again so
  // that the caret ends up behind its final result and the caller gets the current node.
  const done = findNode(edit, field.id, 'Field', 'field')
  edit.select(caret.blockId, done.offset + inlineNodeLength(done.node))
  return done.node
}

// References

/** The bookmark round something that is referred to; one is made where there's none. */
function targetBookmark(edit: DocumentEdit, options: ReferenceOptions): string {
  const { targetType, targetId } = options
  // For a bookmark the target id is its name already. For the other kinds a bookmark round the
  // words is used again if there is one, so repeated references to one place share it.
  if (targetType === 'bookmark') return targetId
  const words = referredWords(edit.document, options)
  const isNote = targetType === 'footnote' || targetType === 'endnote'
  if (!words) throw new KernelFailure('NotFound', `${isNote ? 'Note' : 'Paragraph'} ${targetId} not found.`)
  if (words.bookmark !== undefined) return words.bookmark
  const { blockId, offset } = words.range.anchor
  const name = hiddenName(edit, '_Ref', `${blockId} ${offset}`)
  // This changes the document, which is why callers build the instruction before they look up the
  // field or insert it.
  addBookmark(edit, words.range, name)
  return name
}

/** A name with nine digits. New ids are counted anew in every copy and whenever it is opened, so the place counts, too. */
function hiddenName(edit: DocumentEdit, prefix: string, place: string): string {
  // The remainder is below 900,000,000, so with the offset the number has nine digits: a hash of
  // 1,234,567,890 leaves 334,567,890 and gives 434567890. Word hides bookmarks whose name begins
  // with an underscore.
  return prefix + (100_000_000 + (hash(`${edit.ids.next('data')} ${place}`) % 900_000_000)).toString()
}

const referenceInstruction = (edit: DocumentEdit, options: ReferenceOptions): string =>
  referenceCode(targetBookmark(edit, options), options)

function withTextStyle(edit: DocumentEdit, field: FieldNode, characterStyleId: string | undefined): void {
  if (characterStyleId === undefined) return
  // Children that carry no format are passed on unchanged; the others keep their format and get
  // the character style on top.
  const children = field.children.map((node): InlineNode => {
    const format = formatOf(node)
    return format ? ({ ...node, format: { ...format, characterStyleId } } as InlineNode) : node
  })
  replaceNode(edit, findNode(edit, field.id, 'Field', 'field'), [{ ...field, children }])
}

function editReference(edit: DocumentEdit, command: DocxCommand<'reference.edit'>): void {
  const { fieldId, textStyleId } = command
  const found = findNode(edit, fieldId, 'Reference', 'field')
  // What the command leaves out is taken from the present reference, so that a change of one
  // option keeps the rest. A reference whose source cannot be resolved needs both target type and
  // id in the command.
  const { source, insertAs, includePosition } = resolveReferenceSource(edit.document, found.node)
  const targetType = command.targetType ?? source?.targetType
  const targetId = command.targetId ?? source?.targetId
  if (targetType === undefined || targetId === undefined) {
    throw new KernelFailure('InvalidArgument', 'The reference has no target; name one.')
  }
  const { instruction: old } = found.node
  const instruction = referenceInstruction(edit, {
    targetType,
    targetId,
    insertAs: command.insertAs ?? insertAs,
    includePosition: command.includePosition ?? includePosition,
    hyperlink: command.hyperlink ?? /\\h\b/i.test(old),
    preserveFormatting: command.preserveFormatting ?? /MERGEFORMAT/i.test(old),
  })
  // Building the instruction may have added a bookmark, so the node is fetched anew. Its stored
  // target is dropped, because referredName prefers it to the code and would go on naming the old
  // place.
  const { target: _, ...rest } = findNode(edit, fieldId, 'Reference', 'field').node
  const fieldType = instruction.split(' ', 1)[0]!
  // Only layout knows the page; until then the old words would mislead.
  const isNewPage = fieldType === 'PAGEREF' && rest.fieldType !== 'PAGEREF'
  const given = isNewPage ? withResult(edit, rest, '1') : rest
  const next: FieldNode = { ...given, instruction, fieldType }
  replaceNode(edit, findNode(edit, fieldId, 'Reference', 'field'), [next])
  // The new code goes in first, then its result is worked out. The style comes last, on a node
  // fetched once more, since it applies to the children of the final result.
  updateFields(edit, (field) => field.id === fieldId)
  withTextStyle(edit, findNode(edit, fieldId, 'Reference', 'field').node, textStyleId)
}

// Captions

const TEXT_SEPARATORS: Readonly<Record<string, string>> = {
  colon: ': ',
  emDash: ' — ',
  enDash: ' – ',
  period: '. ',
  tab: '\t',
  space: ' ',
}

/** New documents lack it until something is captioned. */
function captionStyle(edit: DocumentEdit): string {
  // The style may have been given another id, so the name is accepted too, in any case.
  const known = edit.get('styles').find(({ id, name }) => id === 'Caption' || name.toLowerCase() === 'caption')
  if (known) return known.id
  const textFormat = { fontSizePt: 9, italic: true, color: '44546A' }
  // Spreading false adds nothing: the following style is named only if the document has it.
  const next = edit.get('styles').some(({ id }) => id === 'Normal') && { nextStyleId: 'Normal' }
  return styleNamed(edit, 'Caption', { textFormat, paragraphFormat: { spaceAfterPt: 10 }, ...next })
}

/** The number of a caption, with that of its chapter where it has one. */
function captionNumber(
  edit: DocumentEdit,
  { label, numberFormat, chapterLevel, separator = '-' }: DocxCommand<'caption.insert'>,
  format: TextFormat,
  known?: FieldNode,
): InlineNode[] {
  const instruction = sequenceInstruction({ identifier: label, numberFormat, chapterLevel })
  // A known field keeps its id and its present result and gets only the new code. The right number
  // comes with the update in renumber.
  const sequence = known ? { ...known, instruction } : newField(edit, instruction, '1', format)
  if (chapterLevel === undefined) return [sequence]
  // With chapter level 1 and the separator "." this gives a style reference, a "." and the
  // sequence, as in 4.1. The chapter starts out empty, so it has to be updated along with the
  // sequence.
  return [newField(edit, `STYLEREF ${chapterLevel} \\s`, '', format), ...edit.textNodes(separator, format), sequence]
}

/** Captions with one label are numbered alike: the others follow one that is given a form of its own. */
function numberAlike(edit: DocumentEdit, command: DocxCommand<'caption.insert'>): void {
  const { label, numberFormat = 'arabic', chapterLevel } = command
  // A command that asks for no form of its own leaves the others as they are.
  if (command.numberFormat === undefined && chapterLevel === undefined) return
  const alike = (nodes: readonly InlineNode[]): readonly InlineNode[] => {
    const next: InlineNode[] = []
    for (const node of nodes) {
      const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
      const isMeant = sequence?.behavior === 'next' && sequence.identifier.toLowerCase() === label.toLowerCase()
      if (node.type === 'field' && isMeant) {
        // The chapter and its separator, if present, are the two nodes just before the sequence in
        // the same list, and have already been copied to the new one.
        const [chapter, between] = next.slice(-2)
        const hasChapter = chapter?.type === 'field' && fieldTypeOf(chapter) === 'STYLEREF' && between?.type === 'text'
        // A non-breaking hyphen counts as a plain one. If the command names no separator, the one
        // that stands there is accepted.
        const isSeparated = !hasChapter || between.text.replace('\u2011', '-') === (command.separator ?? between.text)
        // A number that already has the wanted form ends the work on this list, which is returned
        // untouched.
        if (sequence.numberFormat === numberFormat && sequence.chapterLevel === chapterLevel && isSeparated)
          return nodes
        // Takes the old chapter and separator off again before the new form is written. Otherwise
        // 4.1 would become 4.4-1 when the separator changes to "-".
        if (hasChapter) next.length -= 2
        // The caption keeps its own spelling of the label, as labels are matched without regard to
        // case and the identifier in its code need not change.
        next.push(...captionNumber(edit, { ...command, label: sequence.identifier }, firstFormat([node]) ?? {}, node))
      } else {
        // Numbers are sought inside bookmarks and comment anchors, because a caption encloses its
        // own in two bookmarks. Other nodes are passed on as they are.
        const children = node.type === 'bookmark' || node.type === 'commentAnchor' ? node.children : undefined
        const changed = children && alike(children)
        next.push(changed === children ? node : ({ ...node, children: changed } as InlineNode))
      }
    }
    return next.length === nodes.length && next.every((node, index) => node === nodes[index]) ? nodes : next
  }
  for (const paragraph of paragraphsOf(edit.document)) {
    if (paragraph.generatedList) continue
    // Captions in boxes sit inside the nodes of their host paragraph, so they are rewritten there,
    // after the paragraph's own nodes.
    const children = mapBoxedParagraphs(alike(paragraph.children), (text) => {
      const inner = alike(text.children)
      return inner === text.children ? text : { ...text, children: inner }
    })
    if (children !== paragraph.children) edit.blocks.replace({ ...paragraph, children })
  }
}

const referredName = (field: FieldNode): string => field.target ?? parseFieldInstruction(field.instruction).target ?? ''

function insertCaption(edit: DocumentEdit, command: DocxCommand<'caption.insert'>): void {
  const { label, text = '', position = 'below', excludeLabel } = command
  // The default is evaluated only where the command names no style, so the caption style is not
  // created in vain.
  const { styleId = captionStyle(edit), textSeparator = 'space', bookmarkName } = command
  // A picture or drawing is captioned where its paragraph stands.
  const object = findInlineNode(edit.document, command.target)
  const target = object?.paragraph.id ?? command.target
  const block = edit.block(target)
  edit.checkBlocks([target])
  const id = edit.ids.paragraph(command.id)
  // The inner bookmark covers label and number, the outer one the whole caption: "Figure 1" and
  // "Figure 1: A garden". This lets a reference take either part. With excludeLabel the inner one
  // holds the number alone.
  const numbered: InlineNode = {
    id: `${id}-label-number-bookmark`,
    type: 'bookmark',
    name: hiddenName(edit, '_Ref', `${target} ${text}`),
    children: [...(excludeLabel ? [] : edit.textNodes(`${label} `, {})), ...captionNumber(edit, command, {})],
  }
  const outer: InlineNode = {
    id: edit.ids.next('node'),
    type: 'bookmark',
    name: bookmarkName ?? hiddenName(edit, '_Ref', `${target} ${text}`),
    children: [numbered, ...(text ? edit.textNodes((TEXT_SEPARATORS[textSeparator] ?? ' ') + text, {}) : [])],
  }
  // It runs like its words, or else like what it stands beside.
  const isTurned =
    beginsRightToLeft(label + text) ??
    (block.type === 'table'
      ? block.style?.direction === 'rtl'
      : block.type === 'paragraph' && resolveParagraphFormats(edit.get('styles'), block).paragraphFormat.rightToLeft)
  const format = isTurned ? { rightToLeft: true } : {}
  const caption: ParagraphBlock = { id, type: 'paragraph', styleId, format, children: [outer] }
  const isOfSequence = (field: FieldNode) =>
    parseSeqInstruction(field.instruction)?.identifier.toLowerCase() === label.toLowerCase()
  // Numbers behind the new one move on, and so does the text that names them.
  const renumber = () => {
    // The forms are settled first, because this can create chapter fields that are still empty and
    // must be among those updated below.
    numberAlike(edit, command)
    const captions = paragraphsOf(withBoxedCaptions(edit.document)).filter(
      (paragraph) => captionParts(paragraph)?.label.toLowerCase() === label.toLowerCase(),
    )
    // Only style references inside captions of this label are refreshed; others in the document
    // keep their result.
    const chapters = new Set<string>()
    walkInlineNodes(captions, (node) => {
      if (node.type === 'field' && fieldTypeOf(node) === 'STYLEREF') chapters.add(node.id)
    })
    updateFields(edit, (field) => isOfSequence(field) || chapters.has(field.id))
    // The references run in a second pass, as they repeat the numbers that the first pass has just
    // written. They are found by the bookmarks in these captions, both the inner and the outer
    // ones.
    const names = new Set(captions.flatMap((paragraph) => [...bookmarkOffsets(paragraph).keys()]))
    const { isTracked } = edit
    // The text of references is refreshed without being recorded as a tracked change. The former
    // setting is put back right after.
    edit.isTracked = false
    updateFields(edit, (field) => fieldTypeOf(field) === 'REF' && names.has(referredName(field)))
    edit.isTracked = isTracked
  }
  const tight = { ...caption, format: { ...format, spaceAfterPt: 0 } }
  // An object that gets no box from this call, such as one that stands in the line, falls through
  // to a caption paragraph below.
  const box = object && besideObject(edit, object.node, target, tight, position === 'above')
  if (box) {
    const { selection } = edit
    const { offset } = findNode(edit, object.node.id, 'Object', object.node.type)
    // The object takes up one position, so offset + 1 puts the box directly behind it in the same
    // paragraph.
    edit.insertInlines({ blockId: target, offset: offset + 1 }, [box])
    renumber()
    // With a box the selection stays where it was, whereas a caption paragraph receives the caret
    // at its end.
    edit.selection = selection
    return
  }
  // A page never ends between the two.
  if (position === 'above')
    edit.insertBlocks(target, 'before', [{ ...caption, format: { ...format, keepWithNext: true } }])
  else edit.insertBlocks(target, 'after', [caption])
  // The property belongs to whichever paragraph comes first: the caption when it stands above, the
  // captioned paragraph here. One that has it already is not changed, which spares a needless
  // property change.
  if (position === 'below' && block.type === 'paragraph' && !block.format.keepWithNext) {
    changeProperties(edit, { ...edit.paragraph(target), format: { ...block.format, keepWithNext: true } })
  }
  renumber()
  edit.select(id, inlineLength(edit.paragraph(id).children))
}

export const fieldCommands = {
  'field.insert'(edit, command) {
    // What remains after type, place and kind is passed on as options to the builder of that kind,
    // which checks them before the document is touched.
    const { type: _, at, field, ...options } = command
    const make = INSTRUCTIONS[field]
    if (!make) throw new KernelFailure('NotSupported', `Fields of the kind ${field} cannot be inserted.`)
    insertField(edit, at, make(options), cachedResult(edit, field))
  },
  'field.update'(edit, { fieldId }) {
    edit.isTracked = false
    // The node itself is not used. The lookup is there to check the id, as updateFields does
    // nothing when no field matches.
    findNode(edit, fieldId, 'Field', 'field')
    updateFields(edit, (field) => field.id === fieldId)
  },
  'field.delete': (edit, { fieldId }) => deleteNode(edit, findNode(edit, fieldId, 'Field', 'field')),
  'field.unlink'(edit, { fieldId }) {
    edit.isTracked = false
    // The id may be that of a generated list, which spans paragraphs and is taken apart as a
    // whole, so lists are looked for first. An ordinary field is replaced by its children, which
    // leaves its last result as plain text.
    const list = collectGeneratedLists(edit.document).find(({ id }) => id === fieldId)
    if (list) return unlinkList(edit, list)
    const found = findNode(edit, fieldId, 'Field', 'field')
    replaceNode(edit, found, found.node.children)
  },

  'reference.insert'(edit, command) {
    const { type: _, at, ...options } = command
    // Comes before the insertion, since it may put a new bookmark round the target.
    const instruction = referenceInstruction(edit, options)
    const isPage = options.insertAs === 'pageNumber'
    const field = insertField(edit, at, instruction, isPage ? '1' : '')
    withTextStyle(edit, field, options.textStyleId)
  },
  'reference.edit': (edit, command) => changeField(edit, command.fieldId, () => editReference(edit, command)),
  'reference.update'(edit, { fieldId }) {
    edit.isTracked = false
    findNode(edit, fieldId, 'Reference', 'field')
    updateFields(edit, (field) => field.id === fieldId)
  },
  'reference.updateAll'(edit, { resolvedPages = [] }) {
    edit.isTracked = false
    // Decides by the first word of the code and not by the stored field type. The code is trimmed
    // first, as a leading space would make that word empty.
    const isReference = ({ instruction }: FieldNode) =>
      REFERENCE_FIELD_TYPES.includes(instruction.trim().split(/\s/, 1)[0]!)
    // Page labels reach only the fields of the body. The second call covers notes, headers and
    // footers, and works without any pages.
    updateFields(edit, isReference, new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel])))
    updateSideFields(edit, isReference)
  },
  'reference.delete': (edit, { fieldId }) => deleteNode(edit, findNode(edit, fieldId, 'Reference', 'field')),

  'caption.insert': insertCaption,
} satisfies CommandFamily
