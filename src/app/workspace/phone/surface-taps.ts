import type { DocumentTab } from '../document-tab'
import { enterEditing } from './phone-editing'
import { placeCaretNearPoint, wordMobileApi } from './word-phone'
import { formatRow, revisionOf, type Workspace, workOf } from '../workspace'

const onText =
  '.qrn-kit-docx-word-paragraph, [data-word-inline-offset-start], [data-word-inline-offset-end], [data-word-caret-offset]'
const wordSurface = '.qrn-kit-docx-word-page, .qrn-kit-docx-word-canvas__document, .qrn-kit-docx-word-canvas__viewport'
const markdownSurface = '.qrn-kit-ui-markdown-preview'
/** What a tap is for by itself. */
const hasOwnUse =
  'button, input, textarea, select, a, summary, video, audio, [role="dialog"], [data-word-header-footer]'

/** Taps on a document on phones: they begin to write in a text that is being read, and find the text near them. */
export function onSurfaceClick(workspace: Workspace, event: MouseEvent, tab: DocumentTab): void {
  const { state } = workspace
  const { target } = event
  if (!state.phone || tab.id !== state.activeId || event.defaultPrevented) return
  if (!(target instanceof Element) || target.closest(hasOwnUse)) return
  if (tab.mobileMode === 'editing') {
    if (tab.format === 'docx' && target.closest(wordSurface)) placeWordCaret(workspace, target, event.clientY, tab)
  } else if (!workspace.platform.mobile && formatRow(workspace, tab.format).editable) {
    // Marking words to copy them is no wish to write.
    if (getSelection()?.isCollapsed === false) return
    if (tab.format === 'docx' && target.closest(wordSurface)) writeInWord(workspace, target, event.clientY, tab)
    else if (tab.format === 'markdown' && target.closest(markdownSurface)) writeInMarkdown(workspace, event, tab)
  }
}

/** The canvas has put its caret where text was tapped; the pages are laid out anew for writing, but the caret stays. */
function writeInWord(workspace: Workspace, target: Element, y: number, tab: DocumentTab): void {
  const word = wordMobileApi(workspace)
  if (!word) return
  if (!target.closest(onText)) placeCaretNearPoint(workspace, word, y)
  void enterEditing(workspace, tab, { focusText: true })
}

function writeInMarkdown(workspace: Workspace, { clientX, clientY }: MouseEvent, tab: DocumentTab): void {
  const editor = workOf(workspace, tab).exposed as
    | { sourceOffsetAt?(clientX: number, clientY: number): number | undefined }
    | undefined
  const offset = editor?.sourceOffsetAt?.(clientX, clientY)
  const markdownSelection = offset === undefined ? undefined : { start: offset, end: offset }
  void enterEditing(workspace, tab, { focusText: true, markdownSelection })
}

/** A tap beside the text goes to the nearest of it; the canvas itself knows only taps on text. */
function placeWordCaret(workspace: Workspace, target: Element, y: number, tab: DocumentTab): void {
  const { state } = workspace
  const word = wordMobileApi(workspace)
  if (!word) return
  const hitText = !!target.closest(onText)
  const revision = revisionOf(tab.editor)
  const isStillHere = () =>
    tab.id === state.activeId && tab.mobileMode === 'editing' && revisionOf(tab.editor) === revision
  setTimeout(() => {
    if (!isStillHere()) return
    const focused = document.activeElement
    if (!(focused instanceof HTMLElement && (focused.isContentEditable || focused.matches('input, textarea'))))
      word.focus()
    if (!hitText) requestAnimationFrame(() => isStillHere() && placeCaretNearPoint(workspace, word, y))
  })
}
