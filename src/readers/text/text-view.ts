import { defaultKeymap } from '@codemirror/commands'
import { bracketMatching, codeFolding, foldAll, foldGutter, foldKeymap, unfoldAll } from '@codemirror/language'
import {
  closeSearchPanel,
  getSearchQuery,
  gotoLine,
  highlightSelectionMatches,
  openSearchPanel,
  search,
  searchKeymap,
  searchPanelOpen,
  type SearchQuery,
  setSearchQuery,
} from '@codemirror/search'
import {
  Annotation,
  Compartment,
  EditorSelection,
  EditorState,
  type Extension,
  type SelectionRange,
  type StateEffect,
  type Transaction,
} from '@codemirror/state'
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
  getDialog,
  ViewPlugin,
} from '@codemirror/view'
import { typedAt } from '@/core/host'
import { unspacedWordClicks, unspacedWordKeys } from '@/text/scripts/view'
import { keepsCursorInSight } from '@/ui/code'
import { changedStretch } from './changed-stretch'
import { foldByIndent } from './fold-by-indent'
import { createHighlightField } from './highlight-field'
import { indenting } from './indenting'
import { saysWhatIsMissing } from './missing-match'
import type { TextBuffer } from './text-buffer'

export interface TextEditorStatus {
  readonly dirty: boolean
  readonly canUndo: boolean
  readonly canRedo: boolean
  /** Of the cursor, from 1. */
  readonly line: number
  readonly column: number
  readonly lines: number
  /** Lower-case name, such as "gb18030". */
  readonly encoding: string
}

export const initialTextStatus: TextEditorStatus = {
  dirty: false,
  canUndo: false,
  canRedo: false,
  line: 1,
  column: 1,
  lines: 1,
  encoding: 'utf-8',
}

/** What is looked for, and whether the panel for it is open. */
export interface TextSearch {
  readonly query: SearchQuery
  readonly isOpen: boolean
}

export interface TextViewOptions {
  readonly parent: HTMLElement
  readonly buffer: TextBuffer
  readonly fileName: string
  readonly readonly: boolean
  readonly wrap: boolean
  readonly lineNumbers: boolean
  /** What the code editor says, by its own words for it. */
  readonly phrases: Readonly<Record<string, string>>
  onChange(): void
  onStatus(status: TextEditorStatus): void
  onError(error: unknown): void
  onSave(as: boolean): void
}

/** Marks a change that the buffer has already made. */
const fromBuffer = Annotation.define<true>()

/** Typing goes on as one step while the pauses stay below this, in milliseconds. */
const longestTypingPause = 500

/** The code editor over a text buffer. Every change goes through the buffer, which may refuse it. */
export class TextView {
  private readonly view: EditorView
  private readonly wrapping = new Compartment()
  private readonly numbering = new Compartment()
  private readonly writing = new Compartment()
  private readonly naming = new Compartment()
  private readonly speaking = new Compartment()
  private status = initialTextStatus
  private typing = { group: 0, kind: '', at: 0, end: -1 }

  constructor(private readonly options: TextViewOptions) {
    const { parent, buffer, fileName } = options
    const state = EditorState.create({
      doc: buffer.getDocument(),
      extensions: [
        this.numbering.of(options.lineNumbers ? numbered : []),
        this.wrapping.of(options.wrap ? EditorView.lineWrapping : []),
        this.writing.of(writingOf(options.readonly)),
        this.keys(),
        commonExtensions,
        this.naming.of(namedBy(fileName)),
        this.speaking.of(EditorState.phrases.of(options.phrases)),
      ],
    })
    this.view = new EditorView({
      state,
      parent,
      dispatchTransactions: (transactions) => this.dispatch(transactions),
    })
    this.report()
  }

  undo = (): boolean => this.retrace('undo')

  redo = (): boolean => this.retrace('redo')

  find(): boolean {
    return searchFromSight(this.view)
  }

  get search(): TextSearch {
    const { state } = this.view
    return { query: getSearchQuery(state), isOpen: searchPanelOpen(state) }
  }

  /** Looks for the same as in another text. */
  searchOn({ query, isOpen }: TextSearch): void {
    if (isOpen) openSearchPanel(this.view)
    if (query.search) this.view.dispatch({ effects: setSearchQuery.of(query) })
  }

  goToLine(): boolean {
    return gotoLine(this.view)
  }

  foldAll(): boolean {
    return foldAll(this.view)
  }

  unfoldAll(): boolean {
    return unfoldAll(this.view)
  }

  focus(): void {
    this.view.focus()
  }

  /** Another text, as one change that can be undone. Lines that are the same keep their line ends in the file. */
  replaceText(text: string): void {
    const { state } = this.view
    const change = changedStretch(state.doc, state.toText(text))
    if (change) this.view.dispatch({ changes: change })
  }

  /** Shows the file in another encoding. Fails where it doesn't fit, and changes nothing. */
  readAs(encoding: string): void {
    const { buffer } = this.options
    buffer.readAs(encoding)
    this.typing.kind = ''
    this.view.dispatch({
      changes: { from: 0, to: this.view.state.doc.length, insert: buffer.getDocument() },
      selection: { anchor: 0 },
      annotations: fromBuffer.of(true),
      scrollIntoView: true,
    })
    buffer.adoptViewDocument(this.view.state.doc)
  }

  /**
   * What is read stays at the top: all lines above it may become higher or lower. The view is made anew, because the
   * code editor would take a line of millions of characters for one as high as the piece of it that was drawn, and
   * then draw all of it.
   */
  setWrap(on: boolean): void {
    const { view } = this
    const place = cursorInLongLine(view) ?? placeAtTop(view)
    view.setState(view.state.update({ effects: this.wrapping.reconfigure(on ? EditorView.lineWrapping : []) }).state)
    view.dispatch({ effects: place })
  }

  setLineNumbers(on: boolean): void {
    this.view.dispatch({ effects: this.numbering.reconfigure(on ? numbered : []) })
  }

  /** The name says by which language the text is coloured. */
  setFileName(fileName: string): void {
    this.view.dispatch({ effects: this.naming.reconfigure(namedBy(fileName)) })
  }

  setPhrases(phrases: TextViewOptions['phrases']): void {
    this.view.dispatch({ effects: this.speaking.reconfigure(EditorState.phrases.of(phrases)) })
  }

  setReadonly(on: boolean): void {
    // It was made for reading or for writing: only then can it replace.
    closeSearchPanel(this.view)
    this.view.dispatch({ effects: this.writing.reconfigure(writingOf(on)) })
  }

  /** Tells the status again when it has changed, as after a save. */
  report(): void {
    const { buffer, onStatus } = this.options
    const { doc, selection } = this.view.state
    const line = doc.lineAt(selection.main.head)
    const next: TextEditorStatus = {
      dirty: buffer.isDirty(),
      canUndo: buffer.canUndo(),
      canRedo: buffer.canRedo(),
      line: line.number,
      column: selection.main.head - line.from + 1,
      lines: doc.lines,
      encoding: buffer.encoding,
    }
    const keys = Object.keys(next) as (keyof TextEditorStatus)[]
    if (keys.every((key) => next[key] === this.status[key])) return
    this.status = next
    onStatus(next)
  }

  destroy(): void {
    this.view.destroy()
  }

  private keys(): Extension {
    const save = (as: boolean) => () => {
      this.options.onSave(as)
      return true
    }
    return keymap.of([
      { key: 'Mod-s', run: save(false), shift: save(true), preventDefault: true, stopPropagation: true },
      { key: 'Mod-z', run: this.undo, shift: this.redo, preventDefault: true },
      { key: 'Mod-y', run: this.redo, preventDefault: true },
      { key: 'Mod-f', run: searchFromSight, preventDefault: true },
      { key: 'Mod-h', run: searchFromSight, preventDefault: true },
      { key: 'Mod-g', run: gotoLine, preventDefault: true },
      ...searchKeymap,
      ...foldKeymap,
      ...unspacedWordKeys,
      ...defaultKeymap,
    ])
  }

  private dispatch(transactions: readonly Transaction[]): void {
    let accepted = 0
    try {
      for (const transaction of transactions) {
        if (transaction.docChanged && !transaction.annotation(fromBuffer)) this.send(transaction)
        accepted++
      }
    } catch (error) {
      // What the buffer refuses doesn't show either: the view keeps its present text.
      this.options.onError(error)
    }
    const made = transactions.slice(0, accepted)
    const replacing = made.find((transaction) => transaction.isUserEvent('input.replace.all'))
    const place = replacing && this.view.scrollSnapshot().map(replacing.changes)
    this.view.update(made)
    // A text that has become much shorter would show its end instead of where one was.
    if (place) this.view.dispatch({ effects: place })
    if (made.some(({ docChanged }) => docChanged)) {
      // It would look for the line in the text as it was.
      getDialog(this.view, 'cm-goto-line')?.dom.querySelector<HTMLElement>('.cm-dialog-close')?.click()
      this.options.onChange()
    }
    this.report()
  }

  private send(transaction: Transaction): void {
    const { buffer } = this.options
    const { group, isNew } = this.groupOf(transaction)
    // The cursor may have moved since the last change: undoing comes back to where it is now.
    if (isNew) buffer.applyChanges([], undefined, { selection: transaction.startState.selection.toJSON() })
    const changes: { from: number; to: number; insert: string }[] = []
    transaction.changes.iterChanges((from, to, _from, _to, inserted) => {
      changes.push({ from, to, insert: inserted.toString() })
    }, true)
    const selection: unknown = transaction.newSelection.toJSON()
    buffer.applyChanges(changes, transaction.newDoc, { selection, group })
  }

  /** Typing on, or deleting on, at the same place belongs to one step. */
  private groupOf(transaction: Transaction): { group: string; isNew: boolean } {
    const last = this.typing
    const composes = transaction.isUserEvent('input.type.compose')
    const kind = transaction.isUserEvent('input.type') ? 'input' : transaction.isUserEvent('delete') ? 'delete' : ''
    const now = typedAt()
    const goesOn =
      kind !== '' &&
      kind === last.kind &&
      transaction.startState.selection.main.head === last.end &&
      (composes || now - last.at < longestTypingPause)
    const group = goesOn ? last.group : last.group + 1
    this.typing = { group, kind, at: now, end: transaction.newSelection.main.head }
    return { group: kind && `${kind} ${group}`, isNew: !goesOn }
  }

  private retrace(direction: 'undo' | 'redo'): boolean {
    const { buffer, onError } = this.options
    this.typing.kind = ''
    try {
      const patch = buffer[direction]()
      if (!patch) return true
      this.view.dispatch({
        changes: patch,
        selection: selectionFrom(buffer.getSelection()) ?? { anchor: patch.from + patch.insert.length },
        annotations: fromBuffer.of(true),
        scrollIntoView: true,
        userEvent: direction,
      })
      buffer.adoptViewDocument(this.view.state.doc)
    } catch (error) {
      onError(error)
    }
    return true
  }
}

function selectionFrom(json: unknown): EditorSelection | undefined {
  return json ? EditorSelection.fromJSON(json) : undefined
}

const numbered = [lineNumbers(), foldGutter(), highlightActiveLineGutter()]

/**
 * Keeps the place that one went to in sight. In a long text with wrapped lines, the code editor only guesses the
 * heights of lines that it hasn't drawn, and measuring them in the next frames can push that place away again.
 */
const arrivesInSight = ViewPlugin.define((view) => {
  let frame = 0
  const watch = (framesLeft: number) => {
    frame = requestAnimationFrame(() => {
      const { top, bottom, height } = view.scrollDOM.getBoundingClientRect()
      const { head } = view.state.selection.main
      const place = framesLeft < 10 && height > 0 ? view.coordsAtPos(head) : undefined
      if (place === null || (place && (place.bottom <= top || place.top >= bottom))) {
        view.dispatch({ effects: EditorView.scrollIntoView(head, { y: 'center' }) })
      }
      if (framesLeft > 0) watch(framesLeft - 1)
    })
  }
  return {
    update({ docChanged, selectionSet, transactions }) {
      if (!selectionSet && !docChanged) return
      cancelAnimationFrame(frame)
      const isGoing = transactions.some((each) => each.selection && (each.scrollIntoView || each.effects.length > 0))
      if (isGoing && !docChanged) watch(10)
    },
    destroy: () => cancelAnimationFrame(frame),
  }
})

const commonExtensions: Extension = [
  highlightSpecialChars(),
  drawSelection(),
  unspacedWordClicks,
  dropCursor(),
  rectangularSelection(),
  crosshairCursor(),
  highlightActiveLine(),
  highlightSelectionMatches(),
  bracketMatching(),
  codeFolding(),
  foldByIndent,
  search({ top: true, scrollToMatch }),
  saysWhatIsMissing,
  keepsCursorInSight,
  arrivesInSight,
  EditorState.allowMultipleSelections.of(true),
]

/** A search begins where one reads: whoever only scrolled has left the cursor behind. */
function searchFromSight(view: EditorView): boolean {
  const { scrollTop, clientHeight } = view.scrollDOM
  const { main } = view.state.selection
  const { top, bottom } = view.lineBlockAt(main.head)
  const isInSight = bottom > scrollTop && top < scrollTop + clientHeight
  if (main.empty && !isInSight && !searchPanelOpen(view.state)) {
    view.dispatch({ selection: { anchor: view.lineBlockAtHeight(scrollTop).from } })
  }
  return openSearchPanel(view)
}

/** In lines that are this long, the place within them counts. */
const longLine = 10_000

function cursorInLongLine(view: EditorView): StateEffect<unknown> | undefined {
  const { head } = view.state.selection.main
  const cursor = view.state.doc.lineAt(head).length < longLine ? null : view.coordsAtPos(head)
  const { left, right, top, bottom } = view.scrollDOM.getBoundingClientRect()
  const isInSight = cursor && cursor.left >= left && cursor.left <= right && cursor.bottom > top && cursor.top < bottom
  return isInSight ? EditorView.scrollIntoView(head, { y: 'center', x: 'center' }) : undefined
}

function placeAtTop(view: EditorView): StateEffect<unknown> {
  const { left, top } = view.scrollDOM.getBoundingClientRect()
  const x = left + (view.scrollDOM.querySelector('.cm-gutters')?.clientWidth ?? 0) + 10
  const first = view.posAtCoords({ x, y: top + view.defaultLineHeight }, false)
  if (view.state.doc.lineAt(first).length < longLine) return view.scrollSnapshot()
  return EditorView.scrollIntoView(first, { y: 'start', x: 'start' })
}

/** A match that was out of view comes with the lines around it. */
function scrollToMatch(match: SelectionRange, view: EditorView) {
  const { top, bottom } = view.lineBlockAt(match.from)
  const { scrollTop, clientHeight } = view.scrollDOM
  const isInSight = top >= scrollTop && bottom <= scrollTop + clientHeight
  return EditorView.scrollIntoView(match, { y: isInSight ? 'nearest' : 'center' })
}

function namedBy(fileName: string): Extension {
  const attributes = { 'aria-label': fileName, spellcheck: 'false', tabindex: '0' }
  return [createHighlightField(fileName), indenting(fileName), EditorView.contentAttributes.of(attributes)]
}

/** A text that is only read keeps its cursor, for copying and finding. */
function writingOf(readonly: boolean): Extension {
  return readonly ? [EditorState.readOnly.of(true), EditorView.editable.of(false)] : []
}
