import type { ParagraphFormat, TextFormat, WordPosition, WordSelection } from '@/word/model'
import { AppFailure } from '../../failure'
import type { AppText } from '../../texts'
import { surfaceOf } from '../document-surface'
import { activeTab, reportError, type Workspace, workOf } from '../workspace'

/** What the selected text looks like, as far as it is the same everywhere. */
export type SelectionFormat = Readonly<TextFormat & Pick<ParagraphFormat, 'listType' | 'alignment' | 'lineSpacing'>>

/** What the workspace uses of the Word editor on phones. */
export interface WordMobileApi {
  applyTextFormat(format: Partial<TextFormat>): unknown
  applyParagraphFormat(format: { readonly [Name in keyof ParagraphFormat]?: ParagraphFormat[Name] | null }): unknown
  /** Resolves with the place behind the picture when it stands there. */
  insertPicture(
    file: File,
    position: WordPosition,
    options: { readonly fileName: string; readonly altText: string },
  ): Promise<WordPosition | undefined>
  focus(): void
  setSelection(selection: WordSelection & { readonly isCollapsed: boolean; readonly text: string }): void
  getSelection(): WordSelection | undefined
  readonly editor: {
    getSelectionFormat(): SelectionFormat
    /** For the moment, such as in the view for reading. */
    isReadOnly?(): boolean
    /** Protected documents may take comments or fields only. */
    takesFormats?(): boolean
    takesPictures?(): boolean
  }
}

/** The active document's Word editor; nothing while it isn't ready for this. */
export function wordMobileApi(workspace: Workspace): WordMobileApi | undefined {
  const tab = activeTab(workspace)
  const exposed =
    tab && (workOf(workspace, tab).exposed as (Partial<WordMobileApi> & { writePort?: object }) | undefined)
  const functions = [
    exposed?.applyTextFormat,
    exposed?.applyParagraphFormat,
    exposed?.insertPicture,
    exposed?.focus,
    exposed?.setSelection,
    (exposed?.writePort as { dispatchCommand?: unknown } | undefined)?.dispatchCommand,
    exposed?.editor?.getSelectionFormat,
  ]
  return functions.every((member) => typeof member === 'function') ? (exposed as WordMobileApi) : undefined
}

/** The editor with its caret in the text. Says what is missing, and gives nothing then. */
function editorWithCaret(workspace: Workspace, noCaret: AppText): WordMobileApi | undefined {
  const word = wordMobileApi(workspace)
  const selection = word?.getSelection()
  if (word && selection && (selection.kind ?? 'text') === 'text') return word
  reportError(workspace, new AppFailure(word ? noCaret : 'word.notReady'))
  return undefined
}

export function toggleWordTextFormat(
  workspace: Workspace,
  kind: 'bold' | 'italic' | 'underline' | 'strikethrough',
): void {
  const word = editorWithCaret(workspace, 'word.selectText')
  const format = word?.editor.getSelectionFormat()
  if (!word || !format) return
  if (kind === 'underline') word.applyTextFormat({ underline: format.underline === 'single' ? 'none' : 'single' })
  else word.applyTextFormat({ [kind]: format[kind] !== true })
}

export function applyWordTextFormat(workspace: Workspace, format: Partial<TextFormat>): void {
  editorWithCaret(workspace, 'word.selectText')?.applyTextFormat(format)
}

export function toggleWordList(workspace: Workspace, listType: 'bullet' | 'decimal'): void {
  const word = editorWithCaret(workspace, 'word.selectParagraph')
  const current = word?.editor.getSelectionFormat().listType
  word?.applyParagraphFormat({ listType: current === listType ? null : listType })
}

export const toggleBulletList = (workspace: Workspace): void => toggleWordList(workspace, 'bullet')

export function applyWordParagraphFormat(workspace: Workspace, format: Partial<ParagraphFormat>): void {
  editorWithCaret(workspace, 'word.selectParagraph')?.applyParagraphFormat(format)
}

/** Where pictures go that are being chosen: the chooser takes the caret away. */
const insertionPoints = new WeakMap<Workspace, WordPosition>()

export function rememberPicturePoint(workspace: Workspace): void {
  const anchor = wordMobileApi(workspace)?.getSelection()?.anchor
  if (anchor) insertionPoints.set(workspace, anchor)
}

/** Inserts the chosen pictures one behind the other. */
export async function insertPickedPictures(workspace: Workspace, event: Event): Promise<void> {
  const input = event.target as HTMLInputElement
  // Not every system knows that photos of phones are pictures.
  const pictures = [...(input.files ?? [])].filter(({ type }) => !type || type.startsWith('image/'))
  // The same picture can be chosen again.
  input.value = ''
  if (pictures.length === 0) return
  const word = wordMobileApi(workspace)
  let point = insertionPoints.get(workspace) ?? word?.getSelection()?.anchor
  insertionPoints.delete(workspace)
  try {
    if (!word || !point) throw new AppFailure('word.noPicturePoint')
    for (const picture of pictures) {
      const names = { fileName: picture.name, altText: picture.name }
      point = (await word.insertPicture(picture, point, names)) ?? point
    }
  } catch (error) {
    reportError(workspace, error)
  }
}

const paragraphs = '.qrn-kit-docx-word-paragraph'

function paragraphsOf(workspace: Workspace): HTMLElement[] {
  const tab = activeTab(workspace)
  return [...((tab && surfaceOf(tab))?.querySelectorAll<HTMLElement>(paragraphs) ?? [])]
}

function endOffset(paragraph: HTMLElement): number {
  const own = Number(paragraph.dataset.wordOffsetEnd ?? Number.NaN)
  if (Number.isFinite(own)) return own
  const pieces = [...paragraph.querySelectorAll<HTMLElement>('[data-word-inline-offset-end]')]
  return Math.max(0, ...pieces.map((piece) => Number(piece.dataset.wordInlineOffsetEnd) || 0))
}

function placeCaret(word: WordMobileApi, paragraph: HTMLElement | undefined, atStart: boolean): void {
  const blockId = paragraph?.dataset.wordBlockId
  if (!blockId) return
  const position = { blockId, offset: atStart ? 0 : endOffset(paragraph) }
  word.setSelection({ kind: 'text', anchor: position, focus: position, isCollapsed: true, text: '' })
}

export function placeCaretAtEnd(workspace: Workspace, word: WordMobileApi): void {
  placeCaret(word, paragraphsOf(workspace).at(-1), false)
}

/** At the start of the nearest paragraph when `y`, in window pixels, lies in its upper half, else at its end. */
export function placeCaretNearPoint(workspace: Workspace, word: WordMobileApi, y: number): void {
  let nearest: { readonly paragraph: HTMLElement; readonly box: DOMRect; readonly distance: number } | undefined
  for (const paragraph of paragraphsOf(workspace)) {
    if (!paragraph.dataset.wordBlockId) continue
    const box = paragraph.getBoundingClientRect()
    const distance = Math.max(0, box.top - y, y - box.bottom)
    if (!nearest || distance < nearest.distance) nearest = { paragraph, box, distance }
  }
  if (nearest) placeCaret(word, nearest.paragraph, y <= nearest.box.top + nearest.box.height / 2)
}
