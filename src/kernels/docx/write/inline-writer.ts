import { attributeText, escapeXml10Text } from '@/ooxml'
import { exportMathAstOmml } from '@/text/equations'
import { directedStretches, firstLetter, RIGHT_TO_LEFT } from '@/text/scripts'
import {
  childrenOf,
  collectTextSpans,
  type CommentAnchorNode,
  type FieldNode,
  foreignTexts,
  type FormField,
  type GroupNode,
  type InlineNode,
  inlineText,
  isBesideText,
  type ObjectPlacement,
  parseFormula,
  promptOfField,
  type RevisionNode,
  type TextFormat,
  type TextNode,
} from '@/word/model'
import type { MarkerNode } from '../read/inline'
import { findIn } from '../xml/element'
import { writeControl } from './control'
import { objectMarkup, writeDrawingNode } from './drawing'
import type { PartWriter } from './part-writer'
import { type PropertySource, tag, writeAttributes, writeProperties } from './property-table'
import { saysTheSame, type SourceNode, type SourceRun } from './source'
import { textRules } from './text-format'

interface Around {
  /** The deletion that the nodes stand in, whose text has an element of its own. */
  readonly isDeleted?: boolean
  /** The pending change of format that the runs record. */
  readonly formatChange?: RevisionNode
  /** The letters run from right to left by themselves, and did before that change. */
  readonly isTurned?: boolean
}

/** Whether its text is written as deleted. What was moved away stands as ordinary text in its change. */
const isStruck = ({ changeType, move }: RevisionNode): boolean => changeType === 'delete' && !move

/** Whether a node's markup fits the place: deleted text is written in other elements than text that stays. */
function fits(node: InlineNode, isDeleted: boolean): boolean {
  if (node.type === 'text') return (node.sourceType === 'deletedText') === isDeleted
  if (node.type === 'revision') return node.children.every((child) => fits(child, isStruck(node) || isDeleted))
  return !('children' in node) || node.children.every((child) => fits(child, isDeleted))
}

/** The same for the code of a field, which may show no text: an index entry, a picture from elsewhere. */
function codeFits(node: InlineNode, xml: string, isDeleted: boolean): boolean {
  const code = node.type === 'field' ? /<w:(i|delI)nstrText\b/.exec(xml) : null
  return !code || (code[1] === 'delI') === isDeleted
}

/** A copy refers to the part of its original and needs one of its own. */
const isCopiedObject = (node: InlineNode, before: InlineNode): boolean =>
  node.type === 'inlineDrawing' && node.advancedObject !== undefined && node.id !== before.id

const NO_FORMAT: TextFormat = {}

/** An equation's markup with a size of its own for each of its texts. */
function withSize(omml: string, points?: number): string {
  if (!points) return omml
  const size = Math.round(points * 2)
  const fonts = '<w:rFonts w:ascii="Cambria Math" w:hAnsi="Cambria Math"/>'
  const look = `<w:rPr>${fonts}<w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr>`
  return omml.replaceAll(/<m:t(?=[ >])/g, `${look}$&`)
}

/** How text runs in a paragraph. */
interface ParagraphWay {
  readonly isRightToLeft: boolean
  /** Whether its style has looks of its own for text from right to left, such as a larger size. */
  readonly hasTwoLooks: boolean
}

const LEFT_TO_RIGHT: ParagraphWay = { isRightToLeft: false, hasTwoLooks: false }

/** The pieces of a text that run one way each; nothing where it runs one way as it stands. */
type Directions = (node: TextNode, source: InlineNode | undefined) => readonly TextNode[] | undefined

/**
 * Where the text of a node begins and ends that was put into Latin words since they were read. The marks beside these have
 * the size of Latin letters, and keep it.
 */
function putIntoLatin({ text }: TextNode, source: InlineNode | undefined): readonly [start: number, end: number] {
  const before = source?.type === 'text' ? source.text : ''
  if (firstLetter(before) === undefined || RIGHT_TO_LEFT.test(before)) return [0, text.length]
  const most = Math.min(before.length, text.length)
  let start = 0
  while (start < most && before[start] === text[start]) start++
  let kept = 0
  while (kept < most - start && before.at(-1 - kept) === text.at(-1 - kept)) kept++
  return [start, text.length - kept]
}

/** Words from left to right with the blanks around them, which go along with a line of the other way. */
const withBlanks = (node: TextNode): readonly TextNode[] =>
  node.text.split(/(^\s+|\s+$)/).flatMap((text) => {
    const format = text.trim() === '' ? { ...node.format, rightToLeft: true } : node.format
    return text ? [{ ...node, text, format }] : []
  })

/** Whether any text has such letters, also what was deleted. */
const holdsRightToLeft = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) =>
    node.type === 'text' ? RIGHT_TO_LEFT.test(node.text) : holdsRightToLeft(childrenOf(node) ?? []),
  )

/** Opening hours, a price and the like, whose parts stand in the order of their paragraph. */
const isNumbers = (text: string): boolean => /^[^\p{L}]*$/u.test(text) && /\d/.test(text) && /[^\d.,]/.test(text)

/**
 * Pages order a paragraph's letters by themselves. In files, runs say where spaces and marks go along from right to left;
 * a full stop would stand on the wrong side without. Runs that say so themselves stay as they are.
 */
function directionsOf(nodes: readonly InlineNode[], wayOf: () => ParagraphWay): Directions | undefined {
  const isTurned = holdsRightToLeft(nodes)
  if (!isTurned && !isNumbers(inlineText(nodes))) return undefined
  const { isRightToLeft, hasTwoLooks } = wayOf()
  if (!isTurned) {
    if (!isRightToLeft || hasTwoLooks) return undefined
    return (node) =>
      node.format.rightToLeft === undefined ? [{ ...node, format: { ...node.format, rightToLeft: true } }] : undefined
  }
  const stretches = directedStretches(inlineText(nodes), isRightToLeft)
  const starts = new Map(collectTextSpans(nodes, 0, [], true).map(({ id, start }) => [id, start]))
  const foreign = isRightToLeft ? foreignTexts(nodes) : undefined
  return (node, source) => {
    // Signs of a symbol font run as they are.
    if (node.text === '' || node.format.rightToLeft !== undefined || node.__wordSymbolSource) return undefined
    if (foreign?.has(node.id))
      return source?.type === 'text' && source.text === node.text ? undefined : withBlanks(node)
    // Deleted text has no place among the rest; it may be brought back elsewhere.
    const start = starts.get(node.id) ?? 0
    const ways = starts.has(node.id) ? stretches : directedStretches(node.text, isRightToLeft)
    let from = 0
    const pieces: TextNode[] = []
    const add = (to: number, format: TextFormat) => {
      if (to > from) pieces.push({ ...node, text: node.text.slice(from, to), format })
      from = Math.max(from, to)
    }
    const turned = { ...node.format, rightToLeft: true }
    // Numbers that stand there in the size of Latin letters keep it.
    const number = hasTwoLooks && firstLetter(node.text) === undefined ? /\d(?:.*\d)?/s.exec(node.text) : null
    const [first, last] = number ? [number.index, number.index + number[0].length] : putIntoLatin(node, source)
    const [outside, inside] = number ? [turned, node.format] : [node.format, turned]
    for (const { end, isRightToLeft: turns } of ways) {
      const to = Math.min(end - start, node.text.length)
      if (turns) {
        add(Math.min(to, first), outside)
        add(Math.min(to, last), inside)
      }
      add(to, turns ? outside : node.format)
    }
    return pieces
  }
}

const raised = (node: InlineNode & ObjectPlacement): TextFormat | undefined =>
  node.__baselineOffsetPt ? { baselineOffsetPt: node.__baselineOffsetPt } : undefined

/** A phonetic guide up to the text below it, and what comes after that text. */
const RUBY = /^([\s\S]*?<(?:[\w.-]+:)?rubyBase\b[^>]*>)[\s\S]*(<\/(?:[\w.-]+:)?rubyBase>[\s\S]*)$/

/**
 * Some programs give the end of a page or column to the text of a shape that follows it, and the paragraph loses its style
 * there. Where objects beside the text stand among its letters makes no difference, so they follow the first ones.
 */
function withTextFirst(nodes: readonly InlineNode[]): readonly InlineNode[] {
  const isEnd = (node: InlineNode | undefined) => node?.type === 'break' && node.breakType !== 'line'
  const first = nodes.findIndex((node, index) => isBesideText(node) && isEnd(nodes[index - 1]))
  if (first < 0) return nodes
  const text = nodes.findIndex((node, index) => index > first && !isBesideText(node))
  const letters = nodes[text]
  if (letters?.type !== 'text') return nodes
  return [...nodes.slice(0, first), letters, ...nodes.slice(first, text), ...withTextFirst(nodes.slice(text + 1))]
}

/** Writes the content of a paragraph. What is as it was read is copied. */
export class InlineWriter {
  private out = ''
  /** The run that is open, to which content with the same properties is added. */
  private openRun: string | undefined
  private lastProperties = ''

  private constructor(
    private readonly part: PartWriter,
    private readonly directions: Directions | undefined,
  ) {}

  static write(part: PartWriter, content: readonly InlineNode[], wayOf = (): ParagraphWay => LEFT_TO_RIGHT): string {
    const nodes = withTextFirst(content)
    const writer = new InlineWriter(part, directionsOf(nodes, wayOf))
    writer.nodes(nodes, {})
    return writer.finish()
  }

  private finish(): string {
    this.closeRun()
    return this.out
  }

  private closeRun(): void {
    if (this.openRun !== undefined) this.out += '</w:r>'
    this.openRun = undefined
  }

  private add(xml: string): void {
    this.closeRun()
    this.out += xml
  }

  private nodes(nodes: readonly InlineNode[], around: Around): void {
    for (const node of nodes) this.node(node, around)
  }

  private node(node: InlineNode, around: Around): void {
    const source = this.part.sourceOf(node)
    const isDeleted = around.isDeleted ?? false
    const isSame =
      source &&
      fits(node, isDeleted) &&
      codeFits(node, source.xml, isDeleted) &&
      !isCopiedObject(node, source.node) &&
      !this.part.save.isDirtyNode(node) &&
      saysTheSame(node, source.node)
    if (isSame && !source.run && !around.formatChange) return this.add(source.xml)
    if (isSame && source.run) {
      const xml = objectMarkup(this.part, node, source)
      return this.content(xml, formatOf(node) ?? source.run.format, source, around)
    }
    switch (node.type) {
      case 'text':
        for (const one of this.directions?.(node, source?.node) ?? [node]) {
          const isTurned = one.format.rightToLeft === true && node.format.rightToLeft === undefined
          this.content(this.text(one, isDeleted), one.format, source, { ...around, isTurned })
        }
        return
      case 'tab': {
        const { relativeTo, alignment, leader } = node.positional ?? {}
        const positional = { 'w:relativeTo': relativeTo, 'w:alignment': alignment, 'w:leader': leader }
        return this.content(node.positional ? tag('w:ptab', positional) : '<w:tab/>', node.format, source, around)
      }
      case 'break': {
        const type = node.breakType === 'line' ? undefined : node.breakType
        const xml = type || node.clear ? tag('w:br', { 'w:type': type, 'w:clear': node.clear }) : '<w:br/>'
        return this.content(xml, undefined, source, around)
      }
      case 'footnoteReference':
      case 'endnoteReference': {
        const { footnotes, endnotes } = this.part.save
        const isFootnote = node.type === 'footnoteReference'
        const number = isFootnote ? footnotes.of(node.footnoteId) : endnotes.of(node.endnoteId)
        const name = isFootnote ? 'w:footnoteReference' : 'w:endnoteReference'
        const xml = tag(name, { 'w:customMarkFollows': node.customMarkFollows, 'w:id': number })
        const format = node.format && Object.keys(node.format).length > 0 ? node.format : { superscript: true }
        return this.content(xml, format, source, around)
      }
      case 'math':
        return this.add(node.ooxml ?? (node.ast ? withSize(exportMathAstOmml(node.ast), node.fontSizePt) : ''))
      case 'inlinePicture':
      case 'inlineShape':
      case 'inlineDrawing':
        return this.content(writeDrawingNode(this.part, node, source), raised(node), source, around)
      case 'hyperlink': {
        const { url, anchor, tooltip, relationshipId } = node
        const isInside = url?.startsWith('#')
        const target = url === undefined || isInside ? undefined : this.part.link(url, relationshipId)
        const attributes = {
          'r:id': target,
          'w:anchor': isInside ? url!.slice(1) : anchor,
          'w:tooltip': tooltip,
          'w:history': '1',
        }
        return this.container(`<w:hyperlink${writeAttributes(attributes)}>`, node.children, '</w:hyperlink>', around)
      }
      case 'bookmark': {
        const { rangeRole: role = 'single', name, children } = node
        const id = this.part.bookmarkId(name)
        if (role === 'single' || role === 'start') this.add(tag('w:bookmarkStart', { 'w:id': id, 'w:name': name }))
        this.nodes(children, around)
        if (role === 'single' || role === 'end') this.add(tag('w:bookmarkEnd', { 'w:id': id }))
        return
      }
      case 'commentAnchor':
        return this.commentAnchor(node, around)
      case 'field':
        return this.field(node, source, around)
      case 'revision':
        return this.revision(node, around)
      case 'inlineGroup':
        return this.group(node, source, around)
    }
  }

  /** Content of a run, with the properties that its format and the run that it was read from give it. */
  private content(xml: string, format: TextFormat | undefined, source: SourceNode | undefined, around: Around): void {
    const run = source?.run
    const properties = this.properties(format, run, around)
    const startTag = run?.startTag ?? '<w:r>'
    const key = `${run?.key ?? ''} ${properties}`
    if (this.openRun !== key) {
      this.add(startTag + properties)
      this.openRun = key
    }
    this.lastProperties = properties
    this.out += xml
  }

  private properties(
    format: TextFormat | undefined,
    run: SourceRun | undefined,
    { formatChange: change, isTurned }: Around,
  ): string {
    if (format === undefined && !run) return change ? '' : this.lastProperties
    const value = format ?? run?.format ?? NO_FORMAT
    const source = run?.properties
      ? { element: run.properties, source: run.source, value: run.format }
      : this.part.save.sources.propertiesOf(value)
    const record = change ? this.previousFormat(change, isTurned) : ''
    const inner = writeProperties(textRules, value, source, record)
    return inner === '' ? '' : `<w:rPr>${inner}</w:rPr>`
  }

  private previousFormat(change: RevisionNode, isTurned = false): string {
    const node = change.previousChildren?.find((child) => formatOf(child) !== undefined)
    const before = (node && formatOf(node)) ?? NO_FORMAT
    const source = this.previousSource(node, before)
    const inner = writeProperties(textRules, isTurned ? { rightToLeft: true, ...before } : before, source)
    return `${this.part.change('w:rPrChange', change)}><w:rPr>${inner}</w:rPr></w:rPrChange>`
  }

  /** What the former look was read from, so that whoever refuses the new one has it back as it was. */
  private previousSource(node: InlineNode | undefined, before: TextFormat): PropertySource<TextFormat> | undefined {
    const { sources } = this.part.save
    const run = node && sources.node(node)?.run
    if (!run?.properties) return sources.propertiesOf(before)
    const former = findIn(run.properties, 'w:rPrChange', 'w:rPr')
    return former
      ? sources.propertiesOf({ __docxRunProperties: run.source.slice(former.start, former.end) })
      : { element: run.properties, source: run.source, value: run.format }
  }

  /** Characters that have elements of their own are written by them. */
  private text({ text, sourceType, __wordSymbolSource: symbol }: TextNode, isDeleted: boolean): string {
    if (sourceType === 'symbol' && symbol && text.length === 1) {
      return tag('w:sym', { 'w:font': symbol.font, 'w:char': symbol.char })
    }
    const name = isDeleted ? 'w:delText' : 'w:t'
    const parts = text.split(sourceType === 'noBreakHyphen' ? /([\n\t\u00AD\u2011])/ : /([\n\t\u00AD])/)
    return parts
      .map((part) => {
        if (part === '') return ''
        if (part === '\n') return '<w:br/>'
        if (part === '\t') return '<w:tab/>'
        if (part === '\u00AD') return '<w:softHyphen/>'
        if (part === '\u2011' && sourceType === 'noBreakHyphen') return '<w:noBreakHyphen/>'
        const space = /^\s|\s$/.test(part) ? ' xml:space="preserve"' : ''
        return `<${name}${space}>${escapeXml10Text(part)}</${name}>`
      })
      .join('')
  }

  private container(start: string, children: readonly InlineNode[], end: string, around: Around): void {
    this.add(start)
    this.nodes(children, around)
    this.add(end)
  }

  private commentAnchor({ commentId, rangeRole: role = 'single', children }: CommentAnchorNode, around: Around): void {
    const { comments, threads } = this.part.save
    const thread = threads.get(commentId)
    // A reply stands at the same place as its thread.
    const numbers = thread ? [thread, ...(thread.replies ?? [])].map((one) => comments.of(one.id)) : []
    if (role === 'single' || role === 'start') {
      for (const number of numbers) this.add(tag('w:commentRangeStart', { 'w:id': number }))
    }
    this.nodes(children, around)
    if (role !== 'single' && role !== 'end') return
    for (const number of numbers) {
      this.add(tag('w:commentRangeEnd', { 'w:id': number }))
      this.add(`<w:r>${tag('w:commentReference', { 'w:id': number })}</w:r>`)
    }
  }

  private field(node: FieldNode, source: SourceNode | undefined, around: Around): void {
    const { instruction, locked, dirty, children } = node
    // Other programs go on showing what was to be written there.
    const prompt = promptOfField(instruction)
    if (prompt !== undefined && inlineText(children) !== prompt) return this.nodes(children, around)
    const flags = { 'w:fldLock': locked, 'w:dirty': dirty }
    if (node.syntax === 'simple') {
      const attributes = writeAttributes({ 'w:instr': instruction, ...flags })
      return this.container(`<w:fldSimple${attributes}>`, children, '</w:fldSimple>', around)
    }
    const before = source?.node.type === 'field' ? source.node : undefined
    const isSameCode =
      before?.instruction === instruction &&
      saysTheSame(withoutChoice(before.formField), withoutChoice(node.formField)) &&
      !source!.run &&
      !around.isDeleted
    const code = isSameCode ? codeOf(source!.xml) : undefined
    const format = firstFormat(children)
    if (code) this.add(namedCode(withChoice(code, node.formField), false))
    else {
      const data = node.formField ? writeFormField(node.formField) : ''
      const begin = `<w:fldChar w:fldCharType="begin"${writeAttributes(flags)}${data ? `>${data}</w:fldChar>` : '/>'}`
      const name = around.isDeleted ? 'w:delInstrText' : 'w:instrText'
      this.ownRun(begin, format, around)
      this.ownRun(`<${name} xml:space="preserve">${escapeXml10Text(instruction)}</${name}>`, format, around)
      this.ownRun('<w:fldChar w:fldCharType="separate"/>', format, around)
    }
    this.nodes(children, around)
    this.ownRun('<w:fldChar w:fldCharType="end"/>', format, around)
  }

  /** Some programs lose track of a paragraph in which text shares a run with the marks of a field. */
  private ownRun(xml: string, format: TextFormat | undefined, around: Around): void {
    this.closeRun()
    this.content(xml, format, undefined, around)
    this.closeRun()
  }

  private revision(node: RevisionNode, around: Around): void {
    if (node.changeType === 'format') return this.nodes(node.children, { ...around, formatChange: node })
    const isDeletion = node.changeType === 'delete'
    const name = node.move ? (isDeletion ? 'w:moveFrom' : 'w:moveTo') : isDeletion ? 'w:del' : 'w:ins'
    let runs: InlineNode[] = []
    const flush = () => {
      if (runs.length === 0) return
      this.container(`${this.part.change(name, node)}>`, runs, `</${name}>`, {
        ...around,
        isDeleted: isStruck(node) || around.isDeleted,
      })
      runs = []
    }
    for (const child of node.children) {
      if (!holdsChanges(child)) runs.push(child)
      else {
        // A change can't enclose these: it stands inside them.
        flush()
        this.node({ ...child, children: [{ ...node, children: child.children }] } as InlineNode, around)
      }
    }
    flush()
  }

  private group(node: GroupNode, source: SourceNode | undefined, around: Around): void {
    if (node.contentControlId !== undefined) {
      const { start, end } = writeControl(this.part.save, node.contentControlId)
      return this.container(start, node.children, end, around)
    }
    const wraps =
      node.sourceType === 'smartTag' || node.sourceType === 'bidirectional' || node.sourceType === 'customXml'
    if (node.children.length === 0) {
      // What it held is gone, though its source still has it.
      if (!wraps && node.sourceType !== 'ruby') this.marker(node, source, around)
      return
    }
    const guide = node.sourceType === 'ruby' ? RUBY.exec(source?.xml ?? '') : null
    if (guide) {
      const base = InlineWriter.write(this.part, node.children)
      return this.content(guide[1] + base + guide[2], undefined, source, around)
    }
    const start = wraps ? /^<([^\s/>]+)[^>]*>/.exec(source?.xml ?? '') : null
    if (start) this.container(start[0], node.children, `</${start[1]}>`, around)
    else this.nodes(node.children, around)
  }

  /** Marks that were read are copied; copies of them elsewhere are written anew. */
  private marker(node: MarkerNode, source: SourceNode | undefined, around: Around): void {
    if (source?.run) return this.content(namedCode(source.xml, around.isDeleted), source.run.format, source, around)
    if (source) return this.add(source.xml)
    const { sourceType, sourceId, name, fieldCharType, dirty, instruction, rangeElement, author, date } = node
    if (rangeElement !== undefined) {
      const range = { 'w:id': this.part.bookmarkId(sourceId ?? node.id), 'w:name': name }
      const who = { 'w:author': this.part.save.authorName(author, date), 'w:date': date }
      return this.add(tag(rangeElement, { ...range, ...who }))
    }
    if (sourceType === 'bookmarkStart' && name !== undefined) {
      this.add(tag('w:bookmarkStart', { 'w:id': sourceId ?? this.part.bookmarkId(name), 'w:name': name }))
    } else if (sourceType === 'bookmarkEnd') this.add(tag('w:bookmarkEnd', { 'w:id': sourceId }))
    else if (fieldCharType !== undefined) {
      this.ownRun(tag('w:fldChar', { 'w:fldCharType': fieldCharType, 'w:dirty': dirty }), undefined, around)
    } else if (instruction !== undefined) {
      const xml = `<w:instrText xml:space="preserve">${escapeXml10Text(instruction)}</w:instrText>`
      this.ownRun(xml, undefined, around)
    }
  }
}

/** Deleted fields have their code in an element of its own. */
const namedCode = (xml: string, isDeleted = false): string =>
  xml.replaceAll(/(<\/?w:)(?:delI|i)nstrText\b/g, isDeleted ? '$1delInstrText' : '$1instrText')

const formatOf = (node: InlineNode): TextFormat | undefined =>
  'format' in node ? (node.format as TextFormat | undefined) : undefined

function firstFormat(nodes: readonly InlineNode[]): TextFormat | undefined {
  for (const node of nodes) {
    const format = formatOf(node) ?? ('children' in node ? firstFormat(node.children) : undefined)
    if (format) return format
  }
  return undefined
}

const CHANGE_HOLDERS = new Set(['hyperlink', 'bookmark', 'commentAnchor'])

function holdsChanges(node: InlineNode): node is InlineNode & { readonly children: readonly InlineNode[] } {
  if (!('children' in node)) return false
  return CHANGE_HOLDERS.has(node.type) || (node.type === 'field' && node.syntax === 'simple')
}

/** The runs of a field up to its result; nothing when one of them also holds something of the result. */
function codeOf(xml: string): string | undefined {
  let depth = 0
  for (const match of xml.matchAll(/<(?:[\w.-]+:)?fldChar\b[^>]*?fldCharType="(\w+)"[^>]*>/g)) {
    if (match[1] === 'begin') depth++
    else if (match[1] === 'end') depth--
    else if (depth === 1) {
      const rest = /^(?:<\/(?:[\w.-]+:)?fldChar>)?\s*<\/(?:[\w.-]+:)?r>/.exec(xml.slice(match.index + match[0].length))
      return rest ? xml.slice(0, match.index + match[0].length + rest[0].length) : undefined
    }
  }
  return undefined
}

const withoutChoice = (field?: FormField) => ({ ...field, choice: undefined })

const chosenPlace = ({ choice = '', choices = [] }: FormField) => Math.max(0, choices.indexOf(choice))

/** The code of a list of choices in a file, with what is chosen now. */
function withChoice(code: string, field: FormField = {}): string {
  if (!field.choices) return code
  const result = `$1<$2result $2val="${chosenPlace(field)}"/>`
  return code.replace(/<((?:[\w.-]+:)?)ddList\b[^>]*(?<!\/)>[^]*?<\/\1ddList>/, (list) =>
    list
      .replace(/<(?:[\w.-]+:)?result\b[^>]*?(?:\/>|>\s*<\/(?:[\w.-]+:)?result>)/, '')
      .replace(/^(<((?:[\w.-]+:)?)ddList\b[^>]*>)/, result),
  )
}

function writeTextInput({ maxLength, formula }: FormField): string {
  const { expression, picture } = parseFormula(formula) ?? {}
  const parts = [
    expression !== undefined &&
      tag('w:type', { 'w:val': 'calculated' }) + tag('w:default', { 'w:val': `=${expression}` }),
    maxLength !== undefined && tag('w:maxLength', { 'w:val': maxLength }),
    picture !== undefined && tag('w:format', { 'w:val': picture }),
  ].filter((part) => part !== false)
  return parts.length > 0 ? `<w:textInput>${parts.join('')}</w:textInput>` : ''
}

function writeFormField(field: FormField): string {
  const { name, enabled, checkBox, choice, choices = choice === undefined ? undefined : [choice] } = field
  const box = checkBox
    ? `<w:checkBox>${checkBox.sizeHalfPoints === undefined ? '<w:sizeAuto/>' : tag('w:size', { 'w:val': checkBox.sizeHalfPoints })}` +
      `${tag('w:default', { 'w:val': checkBox.defaultChecked ?? false })}${tag('w:checked', { 'w:val': checkBox.checked ?? false })}</w:checkBox>`
    : choices
      ? `<w:ddList>${tag('w:result', { 'w:val': chosenPlace(field) })}${choices.map((one) => tag('w:listEntry', { 'w:val': one })).join('')}</w:ddList>`
      : writeTextInput(field)
  const title = `<w:name w:val="${attributeText(name ?? '')}"/>`
  return `<w:ffData>${title}${enabled === false ? '<w:enabled w:val="0"/>' : '<w:enabled/>'}<w:calcOnExit w:val="0"/>${box}</w:ffData>`
}
