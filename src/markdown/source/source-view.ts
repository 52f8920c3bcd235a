import { defaultKeymap } from '@codemirror/commands'
import { html } from '@codemirror/lang-html'
import { json } from '@codemirror/lang-json'
import { insertNewlineContinueMarkupCommand, markdown, markdownLanguage } from '@codemirror/lang-markdown'
import {
  codeFolding,
  foldGutter,
  forceParsing,
  HighlightStyle,
  indentOnInput,
  indentUnit,
  syntaxHighlighting,
  syntaxTree,
} from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import {
  Annotation,
  ChangeSet,
  Compartment,
  EditorSelection,
  EditorState,
  type Extension,
  Prec,
  type Line,
  type Range as Marked,
  type Text,
  type Transaction,
} from '@codemirror/state'
import {
  Decoration,
  type DecorationSet,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  placeholder,
  ViewPlugin,
} from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { beginsRightToLeft, RIGHT_TO_LEFT } from '@/text/scripts'
import { unspacedWordClicks, unspacedWordKeys } from '@/text/scripts/view'
import { keepsCursorInSight } from '@/ui/code'
import { lineBreakOf, smallestChange, type LineBreak, type MarkdownSelection, type SourceRange } from '../model'
import { emphasisWithoutSpaces } from './emphasis'
import { frontMatterLines } from './front-matter-lines'
import { LineEnds } from './line-ends'
import { shortData } from './long-data'

export type SourceLanguage = 'markdown' | 'json' | 'html'
export type SourceCommand = 'bold' | 'italic' | 'link' | 'undo' | 'redo'

/** A range of the source and the text that took its place. */
export interface SourceChange {
  readonly range: SourceRange
  readonly text: string
}

/** A text that is put together only when it is read. */
export interface SourceDocument {
  readonly content: string
}

export interface SourceViewOptions {
  readonly parent: HTMLElement
  readonly document: SourceDocument
  readonly language: SourceLanguage
  readonly readonly: boolean
  readonly placeholder: string
  readonly label: string
  /** What the user changed, to be applied in this order; by typing, unless it was pasted, dropped or cut. */
  onChange(changes: readonly SourceChange[], selection: MarkdownSelection, continuesStep: boolean | undefined): void
  onSelect(selection: MarkdownSelection): void
  onCommand(command: SourceCommand): void
}

/** Marks a change that the document made itself. */
const fromDocument = Annotation.define<true>()

const highlightStyle = HighlightStyle.define([
  { tag: tags.heading, class: 'qrn-kit-ui-markdown-source--heading' },
  { tag: tags.strong, class: 'qrn-kit-ui-markdown-source--strong' },
  { tag: tags.emphasis, class: 'qrn-kit-ui-markdown-source--emphasis' },
  { tag: tags.strikethrough, class: 'qrn-kit-ui-markdown-source--strikethrough' },
  { tag: [tags.link, tags.url], class: 'qrn-kit-ui-markdown-source--link' },
  { tag: [tags.monospace, tags.string], class: 'qrn-kit-ui-markdown-code--string' },
  { tag: [tags.processingInstruction, tags.meta, tags.quote], class: 'qrn-kit-ui-markdown-source--mark' },
  { tag: tags.comment, class: 'qrn-kit-ui-markdown-code--comment' },
  { tag: tags.number, class: 'qrn-kit-ui-markdown-code--number' },
  { tag: [tags.bool, tags.null, tags.atom], class: 'qrn-kit-ui-markdown-code--literal' },
  { tag: tags.keyword, class: 'qrn-kit-ui-markdown-code--keyword' },
  { tag: [tags.propertyName, tags.attributeName], class: 'qrn-kit-ui-markdown-code--attr' },
  { tag: [tags.tagName, tags.typeName, tags.definition(tags.variableName)], class: 'qrn-kit-ui-markdown-code--title' },
])

function languageOf(language: SourceLanguage): Extension {
  const readBefore = Prec.highest(keymap.of([{ key: 'Enter', run: readToCaret }]))
  if (language === 'json') return [json(), readBefore, codeFolding(), foldGutter()]
  if (language === 'html') return [html(), readBefore]
  return [
    markdown({
      base: markdownLanguage,
      codeLanguages: languages,
      completeHTMLTags: false,
      htmlTagLanguage: htmlTags,
      extensions: emphasisWithoutSpaces,
    }),
    directions,
    frontMatterLines,
    EditorView.inputHandler.of(closeFence),
    codeSteps.of(indentUnit.of('  ')),
    EditorView.inputHandler.of(takeSteps),
    Prec.highest(
      keymap.of([
        {
          key: 'Enter',
          run: (view) =>
            readToCaret(view) || takeSteps(view) || leaveList(view) || leaveQuote(view) || leaveIndentedText(view),
        },
      ]),
    ),
  ]
}

/** A closing tag that came by itself would wander on before the caret, and stand behind the one that is typed. */
const htmlTags = html({ matchClosingTags: false, autoCloseTags: false })

const quoteMarks = /^(?: {0,3}> ?)*/

const endItem = insertNewlineContinueMarkupCommand({ nonTightLists: false })

/** Enter behind the mark of an empty item ends the list. Right below the last item, the next words would belong to it. */
function leaveList({ state, dispatch }: EditorView): boolean {
  const line = state.doc.lineAt(state.selection.main.head)
  if (state.readOnly || !itemMark.test(line.text.replace(quoteMarks, ''))) return false
  return endItem({
    state,
    dispatch(transaction) {
      const { newDoc, newSelection, changes } = transaction
      const { head } = newSelection.main
      const { from, text, number } = newDoc.lineAt(head)
      const [quote] = quoteMarks.exec(text)!
      const isBelowWords =
        number > 1 &&
        newDoc
          .line(number - 1)
          .text.replace(quoteMarks, '')
          .trim() !== ''
      if (text !== quote || !isBelowWords) return dispatch(transaction)
      const blankLine = quote.trimEnd() + state.lineBreak
      dispatch({
        changes: changes.compose(ChangeSet.of({ from, insert: blankLine }, newDoc.length)),
        selection: { anchor: head + blankLine.length },
        scrollIntoView: true,
        userEvent: 'input',
      })
    },
  })
}

/** Two Enters end a quote, too: the second one leaves its empty line, as behind any other paragraph. */
function leaveQuote({ state, dispatch }: EditorView): boolean {
  const { head, empty } = state.selection.main
  const { from, to, text, number } = state.doc.lineAt(head)
  const [quote] = quoteMarks.exec(text)!
  if (state.readOnly || !empty || !quote || quote !== text || number === 1) return false
  const above = state.doc.line(number - 1).text
  const isBelowWords = above.startsWith(quote.trimEnd()) && above.replace(quoteMarks, '').trim() !== ''
  if (!isBelowWords || fencedCodeAt(state, head)) return false
  const outer = quote.replace(/(?:^ {0,3})?> ?$/, '')
  const insert = outer.trimEnd() + state.lineBreak + outer
  dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent: 'input',
  })
  return true
}

const keepsItsIndent = /^(?:ListItem|FencedCode|CodeBlock|HTMLBlock)$/

/** Below an empty line, text that is as far in as the lines above would be code. */
function leaveIndentedText({ state, dispatch }: EditorView): boolean {
  const { head, empty } = state.selection.main
  const line = state.doc.lineAt(head)
  if (state.readOnly || !empty || !/^[ \t]+$/.test(line.text.slice(0, head - line.from))) return false
  let above = line
  while (above.number > 1 && (above === line || !above.text.trim())) above = state.doc.line(above.number - 1)
  if ([above, line].some(({ to }) => blockAt(state, to, keepsItsIndent))) return false
  const { from } = line
  dispatch({
    changes: { from, to: head, insert: state.lineBreak },
    selection: { anchor: from + 1 },
    scrollIntoView: true,
    userEvent: 'input',
  })
  return true
}

function blockAt(state: EditorState, place: number, names: RegExp) {
  let block = syntaxTree(state).resolveInner(place, -1)
  while (!names.test(block.name) && block.parent) block = block.parent
  return names.test(block.name) ? block : undefined
}

const fencedCodeAt = (state: EditorState, place: number) => blockAt(state, place, /^FencedCode$/)

/** On a busy machine the text may not have been read as far as the caret, whose line gets its depth and marks from that. */
function readToCaret(view: EditorView): false {
  forceParsing(view, view.state.doc.lineAt(view.state.selection.main.head).to, 100)
  return false
}

/** The steps of the code that is written in. They can't follow the syntax by themselves, as some languages are read by them. */
const codeSteps = new Compartment()

function takeSteps(view: EditorView): false {
  const steps = indentOfCode(view.state)
  if (steps !== view.state.facet(indentUnit)) view.dispatch({ effects: codeSteps.reconfigure(indentUnit.of(steps)) })
  return false
}

/** Further lines of code are searched for no step. */
const STEP_LINES = 200

/** Code is indented in steps of what its first indented line has. */
function indentOfCode(state: EditorState): string {
  const { doc, selection } = state
  const code = fencedCodeAt(state, selection.main.head)
  if (!code) return '  '
  const fence = doc.lineAt(code.from)
  const last = Math.min(fence.number + STEP_LINES, doc.lineAt(code.to).number)
  for (let number = fence.number + 1; number <= last; number++) {
    const own = doc.line(number).text.slice(code.from - fence.from)
    const [step] = /^(?: {2,8}|\t)(?=\S)/.exec(own) ?? []
    if (step) return step
  }
  // The language's own rules ask for four.
  return /^\W*(?:py|python)\b/i.test(fence.text) ? '    ' : '  '
}

/** Code is indented, but the fence below it isn't: deep within the lines it would end nothing. */
function closeFence(view: EditorView, from: number, to: number, text: string): boolean {
  const { doc } = view.state
  const line = doc.lineAt(from)
  const [, indent, marks] = /^([ \t]+)(``|~~)$/.exec(line.text) ?? []
  if (!indent || from !== to || from !== line.to || text !== marks![0]) return false
  readToCaret(view)
  const code = fencedCodeAt(view.state, from)
  if (!code) return false
  const first = doc.lineAt(code.from)
  const before = first.text.slice(0, code.from - first.from)
  const isSame = first.text.startsWith(marks!, before.length)
  if (first.number === line.number || !isSame || before.includes('>')) return false
  const fence = before.replace(/\S/g, ' ') + marks + text
  view.dispatch({
    changes: { from: line.from, to, insert: fence },
    selection: { anchor: line.from + fence.length },
    userEvent: 'input.type',
  })
  return true
}

/** What is written over whole lines leaves the end of the last one, or the next would go on in the same line. */
function leaveLineEnd(view: EditorView): false {
  const { doc, selection } = view.state
  const { from, to, empty } = selection.main
  const isWhole = !empty && [from, to].every((place) => doc.lineAt(place).from === place)
  if (isWhole && to < doc.length) view.dispatch({ selection: { anchor: from, head: to - 1 } })
  return false
}
const lineEndsStay = EditorView.domEventHandlers({
  beforeinput: ({ inputType }, view) => inputType === 'insertText' && leaveLineEnd(view),
  // An input method takes what is selected away before it says anything else.
  keydown: ({ keyCode }, view) => keyCode === 229 && leaveLineEnd(view),
  paste: ({ clipboardData }, view) => !clipboardData?.getData('text/plain').endsWith('\n') && leaveLineEnd(view),
})

const fromRight = Decoration.line({ attributes: { dir: 'rtl' } })
/** Letters beside it don't move its digits and marks away. */
const ownOrder = Decoration.mark({ tagName: 'bdi', bidiIsolate: null })
const hasOwnOrder = /^(?:TableCell|InlineCode|URL)$/

/** Each line begins on the side of its first letter; those of a table all on the side of the table's, and code on the left. */
function directionsOf({ state, visibleRanges }: EditorView): { lines: DecorationSet; pieces: DecorationSet } {
  const { doc } = state
  const [lines, pieces]: [Marked<Decoration>[], Marked<Decoration>[]] = [[], []]
  for (const { from, to } of visibleRanges) {
    let block: ReturnType<typeof blockAt>
    for (let at = from; at <= to; at = doc.lineAt(at).to + 1) {
      const { from: start, to: end, text } = doc.lineAt(at)
      if (!block || start >= block.to) block = blockAt(state, end, /^(?:Table|FencedCode|CodeBlock)$/)
      const isTable = block?.name === 'Table'
      const first = isTable ? doc.sliceString(block!.from, Math.min(block!.to, block!.from + 1000)) : text
      const isFromRight = (!block || isTable) && beginsRightToLeft(first.replace(/^\W*\[[xX]\]/, ''))
      if (isFromRight) lines.push(fromRight.range(start))
      if (!isFromRight && !RIGHT_TO_LEFT.test(text)) continue
      syntaxTree(state).iterate({
        from: start,
        to: end,
        enter({ name, from: first, to: last }) {
          if (!hasOwnOrder.test(name)) return true
          pieces.push(ownOrder.range(first, last))
          return false
        },
      })
    }
  }
  return { lines: Decoration.set(lines), pieces: Decoration.set(pieces, true) }
}

const directions: Extension = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.define(
    (view) => ({
      shown: directionsOf(view),
      update({ docChanged, viewportChanged, view: changed, startState, state }) {
        const isReadAnew = syntaxTree(startState) !== syntaxTree(state)
        if (docChanged || viewportChanged || isReadAnew) this.shown = directionsOf(changed)
      },
    }),
    {
      decorations: ({ shown }) => shown.lines,
      provide(plugin) {
        const pieces = (view: EditorView) => view.plugin(plugin)?.shown.pieces ?? Decoration.none
        // Around all other marks, which would part them otherwise.
        return Prec.lowest([EditorView.decorations.of(pieces), EditorView.bidiIsolatedRanges.of(pieces)])
      },
    },
  ),
]

type TextChange = ReturnType<typeof smallestChange>

/**
 * A change that leaves as many lines as there were, such as one of each place where a word stands, line by line: the view
 * stays where it is by the lines that nobody changed.
 */
function changedLines(change: TextChange, old: string): readonly TextChange[] {
  const [before, after] = [old, change.insert].map((text) => text.split(/(\r?\n)/)) as [string[], string[]]
  if (before.length === 1 || before.length !== after.length) return [change]
  let end = change.start
  return before.flatMap((line, index) => {
    const start = end
    end += line.length
    return line === after[index] ? [] : [{ start, end, insert: after[index]! }]
  })
}

/**
 * The code editor as a view of a text that lives elsewhere. It hands on what the user changes, in offsets of the file,
 * and takes the changes that others make; its own history is off.
 */
export class SourceView {
  private readonly view: EditorView
  private readonly options: SourceViewOptions
  private readonly writing = new Compartment()
  private document: SourceDocument
  private lineEnds: LineEnds
  private lineBreak: LineBreak

  constructor(options: SourceViewOptions) {
    const { content } = options.document
    this.options = options
    this.document = options.document
    this.lineEnds = LineEnds.of(content)
    this.lineBreak = lineBreakOf(content)
    this.view = new EditorView({
      parent: options.parent,
      state: EditorState.create({
        doc: content,
        extensions: [
          this.writing.of(writingOf(options.readonly)),
          lineNumbers(),
          shortData,
          languageOf(options.language),
          lineEndsStay,
          indentOnInput(),
          syntaxHighlighting(highlightStyle),
          drawSelection(),
          unspacedWordClicks,
          keepsCursorInSight,
          dropCursor(),
          highlightActiveLine(),
          highlightActiveLineGutter(),
          placeholder(options.placeholder),
          EditorView.lineWrapping,
          // With the first line comes the room above it.
          EditorView.scrollMargins.of(() => ({ top: 16 })),
          EditorView.contentAttributes.of({ 'aria-label': options.label, spellcheck: 'true', tabindex: '0' }),
          this.keys(),
        ],
      }),
      dispatchTransactions: (transactions) => this.dispatch(transactions),
    })
  }

  /** Says that the document has taken the view's own changes, and so became this. */
  acknowledge(document: SourceDocument): void {
    this.document = document
  }

  /** Shows a text in place of whatever stands here. */
  restore(document: SourceDocument): void {
    const { content } = (this.document = document)
    this.view.dispatch({
      changes: { from: 0, to: this.view.state.doc.length, insert: content },
      annotations: fromDocument.of(true),
    })
    this.lineEnds = LineEnds.of(content)
  }

  /** Takes a text that was changed elsewhere, with as small a change as there is. */
  setDocument(document: SourceDocument): void {
    const change = smallestChange(this.document.content, document.content)
    const edits = changedLines(change, this.document.content.slice(change.start, change.end))
    this.document = document
    if (change.start === change.end && !change.insert) return
    const { doc } = this.view.state
    const changes = edits.map(({ start, end, insert }) => ({
      from: this.lineEnds.toView(start, doc),
      to: this.lineEnds.toView(end, doc),
      insert,
    }))
    // Lines in view stay there unless a letter that is typed in them is drawn together with the change.
    this.draw()
    this.view.dispatch({ changes, annotations: fromDocument.of(true) })
    this.draw()
    this.lineEnds = LineEnds.of(document.content)
    this.lineBreak = lineBreakOf(document.content)
  }

  /** Draws and scrolls at once, not with the next frame. */
  private draw(): void {
    this.view.lineBlockAtHeight(0)
  }

  getSelection(): MarkdownSelection {
    const { from, to, anchor, empty } = this.view.state.selection.main
    const direction = empty ? 'none' : anchor === from ? 'forward' : 'backward'
    return { start: this.sourceAt(from), end: this.sourceAt(to), direction }
  }

  /** Brings it into the middle of the view where `reveal` asks for it. */
  setSelection({ start, end, direction }: MarkdownSelection, reveal: boolean | 'ifHidden' = false): void {
    const range = [this.lineEnds.toView(start, this.view.state.doc), this.lineEnds.toView(end, this.view.state.doc)]
    const [anchor, head] = (direction === 'backward' ? range.toReversed() : range) as [number, number]
    const { main } = this.view.state.selection
    if (!reveal && main.anchor === anchor && main.head === head) return
    this.view.dispatch({
      selection: { anchor, head },
      annotations: fromDocument.of(true),
      ...(reveal &&
        !(reveal === 'ifHidden' && this.isInSight(head)) && {
          effects: EditorView.scrollIntoView(EditorSelection.range(anchor, head), { y: 'center' }),
        }),
    })
  }

  /** The place of the source that is nearest to a point of the screen. */
  offsetAt(x: number, y: number): number {
    return this.sourceAt(this.view.posAtCoords({ x, y }, false))
  }

  /** Whether a place of the source is in view. */
  shows(offset: number): boolean {
    return this.isInSight(this.lineEnds.toView(offset, this.view.state.doc))
  }

  /** The line of the caret, counted from 1, while it is in view. */
  getCaretLine(): number | undefined {
    const { doc, selection } = this.view.state
    return this.isInSight(selection.main.head) ? doc.lineAt(selection.main.head).number : undefined
  }

  private isInSight(place: number): boolean {
    const line = this.view.coordsAtPos(place)
    const { top, bottom } = this.view.scrollDOM.getBoundingClientRect()
    return line !== null && line.top >= top && line.bottom <= bottom
  }

  /** Where a range of the source is drawn; nothing for what is scrolled away. */
  textRange({ start, end }: SourceRange): Range | undefined {
    const { doc } = this.view.state
    const [from, to] = [this.lineEnds.toView(start, doc), this.lineEnds.toView(end, doc)]
    const isDrawn = this.view.visibleRanges.some((visible) => visible.from <= from && to <= visible.to)
    if (!isDrawn) return undefined
    const [first, last] = [this.view.domAtPos(from, 1), this.view.domAtPos(to, -1)]
    const range = document.createRange()
    range.setStart(first.node, first.offset)
    range.setEnd(last.node, last.offset)
    return range
  }

  setReadonly(readonly: boolean): void {
    this.view.dispatch({ effects: this.writing.reconfigure(writingOf(readonly)) })
  }

  focus(): void {
    this.view.focus()
  }

  /** The line at the upper edge, counted from 1, with the part of it that is scrolled away; 0 at the very top. */
  getTopLine(): number {
    const { scrollDOM, state, documentTop } = this.view
    if (scrollDOM.scrollTop <= 0) return 0
    const height = Math.max(scrollDOM.getBoundingClientRect().top - documentTop, 0)
    const block = this.view.lineBlockAtHeight(height)
    return state.doc.lineAt(block.from).number + (height - block.top) / block.height
  }

  scrollToLine(line: number): void {
    const { scrollDOM, state, documentTop } = this.view
    if (line <= 0) {
      scrollDOM.scrollTop = 0
      return
    }
    const number = Math.min(Math.max(Math.floor(line), 1), state.doc.lines)
    const block = this.view.lineBlockAt(state.doc.line(number).from)
    const height = block.top + block.height * Math.min(line - number, 1)
    scrollDOM.scrollTop += documentTop + height - scrollDOM.getBoundingClientRect().top
  }

  /** The same when the text was only just given, and lines have no heights yet. */
  startAtLine(line: number): void {
    const { doc } = this.view.state
    const { from } = doc.line(Math.min(Math.max(Math.floor(line), 1), doc.lines))
    this.view.dispatch({ effects: EditorView.scrollIntoView(from, { y: 'start', yMargin: 0 }) })
  }

  destroy(): void {
    this.view.destroy()
  }

  private keys(): Extension {
    const { language, onCommand } = this.options
    const send = (command: SourceCommand) => (view: EditorView) => {
      if (view.state.readOnly) return false
      onCommand(command)
      return true
    }
    const commands = [
      { key: 'Mod-b', run: send('bold'), preventDefault: true },
      { key: 'Mod-i', run: send('italic'), preventDefault: true },
      { key: 'Mod-k', run: send('link'), preventDefault: true },
      { key: 'Mod-z', run: send('undo'), shift: send('redo'), preventDefault: true },
      { key: 'Mod-y', run: send('redo'), preventDefault: true },
    ]
    return keymap.of([
      ...(language === 'markdown' ? commands : []),
      { key: 'Tab', run: indentLines, shift: outdentLines },
      ...unspacedWordKeys,
      ...defaultKeymap,
    ])
  }

  private sourceAt(position: number, { doc } = this.view.state): number {
    return this.lineEnds.toSource(position, doc.lineAt(position).number)
  }

  private dispatch(transactions: readonly Transaction[]): void {
    for (const transaction of transactions) {
      const isOwn = transaction.annotation(fromDocument)
      const changes = transaction.docChanged && !isOwn ? this.takeChanges(transaction) : undefined
      this.view.update([transaction])
      if (changes) this.options.onChange(changes, this.getSelection(), continuesStep(transaction))
      else if (transaction.selection && !isOwn) this.options.onSelect(this.getSelection())
    }
  }

  /** From the last to the first, so that each keeps its place while the others are applied. */
  private takeChanges({ changes, startState }: Transaction): SourceChange[] {
    const { doc } = startState
    const found: { readonly from: number; readonly to: number; readonly lines: readonly string[] }[] = []
    changes.iterChanges((from, to, _fromNew, _toNew, inserted) => {
      found.push({ from, to, lines: inserted.toJSON() })
    })
    return found.toReversed().map(({ from, to, lines }) => {
      const [fromLine, toLine] = [doc.lineAt(from).number, doc.lineAt(to).number]
      const range = { start: this.lineEnds.toSource(from, fromLine), end: this.lineEnds.toSource(to, toLine) }
      this.lineEnds = this.lineEnds.replace(fromLine, toLine, lines.length - 1, this.lineBreak)
      return { range, text: lines.join(this.lineBreak) }
    })
  }
}

/** Whether one undo takes back a change with the one before. Nothing for what is typed: that depends on the pauses. */
function continuesStep(transaction: Transaction): boolean | undefined {
  const is = (event: string) => transaction.isUserEvent(event)
  if (['input.paste', 'input.drop', 'move.drop', 'delete.cut'].some(is)) return false
  // An input method writes a word by its sounds first, and anew by its signs.
  return (is('input.type.compose') && !is('input.type.compose.start')) || undefined
}

function writingOf(readonly: boolean): Extension {
  return readonly ? [EditorState.readOnly.of(true), EditorView.editable.of(false)] : []
}

/** What stands before the first word of a list item. */
const itemMark = /^(\s*)((?:[-+*]|(\d{1,9})[.)])\s+)(?:\[[ xX]\]\s+)?$/

/** The number of an item so far in: the next of its list, or 1, as only that begins a list below other words. */
function numberAt(doc: Text, line: number, indent: number): number {
  for (let number = line - 1; number > 0; number--) {
    const [words, blanks, last] = /^(\s*)(?:(\d{1,9})[.)]\s)?.*/.exec(doc.line(number).text)!
    if (!words.trim() || blanks!.length > indent) continue
    return blanks!.length === indent && last ? Number(last) + 1 : 1
  }
  return 1
}

const itemLine = /^(\s*)((?:[-+*]|(\d{1,9})[.)])\s+)/

/** How far in the item stands that holds the one on a line; nothing when none does. */
function indentAround(doc: Text, line: number, indent: number): number | undefined {
  for (let number = line - 1; number > 0; number--) {
    const { text } = doc.line(number)
    const [, blanks] = itemLine.exec(text) ?? []
    if (blanks !== undefined && blanks.length < indent) return blanks.length
    if (/^\S/.test(text)) return undefined
  }
  return undefined
}

/**
 * Moves list items from a line on below the words of the item before, or out beside the one that holds them. Nothing when
 * there is no item, or none around it.
 */
function movingItems(doc: Text, line: Line, way: 'in' | 'out'): ((line: LineText) => LineChange) | undefined {
  const [, blanks = '', mark] = itemLine.exec(line.text) ?? []
  if (!mark) return undefined
  const indent = way === 'in' ? blanks.length + mark.length : indentAround(doc, line.number, blanks.length)
  if (indent === undefined) return undefined
  let next = numberAt(doc, line.number, indent)
  return ({ from, text }) => {
    if (!text.trim()) return undefined
    const [, , , number = ''] = itemLine.exec(text) ?? []
    const own = /^\s*/.exec(text)![0]
    const isCounted = !!number && own.length === blanks.length
    const moved = way === 'in' ? ' '.repeat(mark.length) + own : own.slice(blanks.length - indent)
    const to = from + own.length + (isCounted ? number.length : 0)
    return { from, to, insert: isCounted ? `${moved}${next++}` : moved }
  }
}

/** Two blanks at the caret, or before every selected line. */
function indentLines(view: EditorView): boolean {
  const { state } = view
  if (state.readOnly) return false
  const { main } = state.selection
  const line = state.doc.lineAt(main.from)
  const isWithin = main.empty && !itemMark.test(line.text.slice(0, main.from - line.from))
  if (isWithin) {
    view.dispatch(state.replaceSelection('  '), { scrollIntoView: true, userEvent: 'input.indent' })
    return true
  }
  changeLines(view, movingItems(state.doc, line, 'in') ?? (({ from }) => ({ from, insert: '  ' })))
  return true
}

function outdentLines(view: EditorView): boolean {
  const { state } = view
  if (state.readOnly) return false
  const line = state.doc.lineAt(state.selection.main.from)
  const outdent = ({ from, text }: LineText) => {
    const indent = /^(?:\t| {1,2})/.exec(text)?.[0].length ?? 0
    return indent ? { from, to: from + indent } : undefined
  }
  changeLines(view, movingItems(state.doc, line, 'out') ?? outdent)
  return true
}

type LineText = Pick<Line, 'from' | 'text'>
type LineChange = { readonly from: number; readonly to?: number; readonly insert?: string } | undefined

/** Changes the lines of the selection. One that only ends at a line's start doesn't hold that line. */
function changeLines(view: EditorView, change: (line: LineText) => LineChange): void {
  const { doc, selection } = view.state
  const { from, to } = selection.main
  const first = doc.lineAt(from)
  const last = doc.lineAt(to > first.from && to === doc.lineAt(to).from && to > from ? to - 1 : to)
  const changes: NonNullable<LineChange>[] = []
  for (let number = first.number; number <= last.number; number++) {
    const made = change(doc.line(number))
    if (made) changes.push(made)
  }
  if (!changes.length) return
  const set = ChangeSet.of(changes, doc.length)
  const start = Math.max(first.from, set.mapPos(from, 1))
  const anchor = Math.max(start, set.mapPos(to, 1))
  view.dispatch({ changes: set, selection: { anchor: start, head: anchor }, userEvent: 'input.indent' })
}
