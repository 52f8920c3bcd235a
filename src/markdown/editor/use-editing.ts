import { computed, nextTick } from 'vue'
import { editorDialogs } from '@/ui/controls'
import { type EditorI18nHolder, withHandsHeld } from '@/ui/base'
import { writtenAddress } from '@/ui/tools'
import { mayLoadPicture } from '@/core/host'
import { readClipboardHtmlToken } from '@/graphics/payloads'
import { fullAddress } from '@/ooxml'
import {
  carriesPictures,
  type ClipboardReadResult,
  dataTransferImages,
  emptyReadResult,
  hasVectorPictures,
  readDataTransfer,
  readSystemClipboard,
  withDrawnPictures,
  withLostFormats,
  writeSystemClipboard,
} from '@/ui/canvas'
import { picturesToMarkdown } from '../html/pictures'
import {
  type BlockKind,
  type BlockOptions,
  type MarkdownSelection,
  markdownType,
  splitFrontMatter,
  type TextMark,
} from '../model'
import { importRichText, importToPage } from './clipboard'
import {
  addFrontMatterCommand,
  insertBlockCommand,
  linkTargetAt,
  markCommand,
  paragraphStyleAt,
  paragraphStyleCommand,
  pasteBelowCommand,
  pasteCommand,
  pasteOverItem,
  toggleTaskAction,
  type ParagraphStyle,
  type TextCommand,
} from './text-commands'
import type { MarkdownDocumentState } from './use-markdown-document'
import type { MarkdownPanes } from './use-panes'

export type ClipboardCommand = 'copy' | 'cut' | 'paste'

export interface MarkdownEditingOptions {
  readonly state: MarkdownDocumentState
  readonly panes: MarkdownPanes
  readonly i18n: EditorI18nHolder
  readonly isReadonly: () => boolean
  readonly fileName: () => string
  readonly onError: (error: unknown) => void
}

/** Looking for a paragraph's style takes the whole text. */
const maxStyledLength = 200_000

/** Pictures alone; one of a web page is shown from there where documents may load it. */
function arePictures({ html, plainText, images }: Pick<ClipboardReadResult, 'html' | 'plainText' | 'images'>): boolean {
  const address = /<img\b[^>]*\ssrc="(https?:[^"]*)"/i.exec(html)?.[1]
  return images.length > 0 && !plainText.trim() && !(address && mayLoadPicture(address))
}

/** Words of one line without signs that Markdown might read. They keep the blanks around them. */
const isWords = /^(?!\s*(?:[-+#>]|\d+[.)])\s)[^\n*_`~$[\]<>|\\&{}]*$/

/** These stand in cells, too. */
const isPicture = /^!\[[^\n]*\)$/

/** Previews show no vector pictures that stand in the text, and others as large as their pixels are. */
async function richTextOf(html: string, plainText: string): Promise<string> {
  const drawn = hasVectorPictures({ html }) ? await withDrawnPictures({ html }, 1) : { html }
  return importRichText(drawn.html, plainText) ?? plainText
}

const markdownOf = async (read: ClipboardReadResult) =>
  read.custom[markdownType] ||
  (arePictures(read) ? picturesToMarkdown(read.images) : richTextOf(read.html, read.plainText))

/** What the user's commands do to the text. In a read-only document they do nothing. */
export function useEditing({ state, panes, i18n, isReadonly, fileName, onError }: MarkdownEditingOptions) {
  const { session, document, selection, structure } = state
  const { sourceEditor, preview, wordView, showsSource, showsWord, wantedMode } = panes
  const content = () => session.getDocument().content

  function select(next: Partial<MarkdownSelection>, reveal?: boolean | 'ifHidden') {
    sourceEditor.value?.setSelection(state.select(next), reveal)
  }

  /** One step of the user, with what is selected after it. */
  function run({ action, selection: next }: Partial<TextCommand>) {
    if (isReadonly()) return
    if (action) state.apply(action, { continuesStep: false })
    select(next ?? session.getSelection(), 'ifHidden')
    sourceEditor.value?.focus()
  }

  /** Stands in where the system doesn't let a page read its clipboard. */
  let lastCopied = ''
  async function pastedText(read: ClipboardReadResult): Promise<string> {
    const text = (await markdownOf(read)) || lastCopied
    if (!text && read.readStatus !== 'success')
      onError(Object.assign(new Error('The clipboard can’t be read.'), { code: 'PasteDenied' }))
    return text
  }

  function onPage(work: (view: NonNullable<typeof wordView.value>) => void) {
    if (isReadonly() || !wordView.value) return
    work(wordView.value)
    wordView.value.focus()
  }
  async function insertOnPage(text: string) {
    const { value: view } = wordView
    await view?.insertMarkdown(text)
    if (!view || !/<[a-z]/i.test(text)) return
    // HTML is shown as what it means once the page reads the whole text. People write on in the line below it.
    const line = view.emptyLine()
    if (!line) return view.load(content(), view.caretOffset())
    const { start, end, text: blank } = line
    state.apply({ type: 'replaceText', range: { start, end }, text: blank }, { continuesStep: true })
    await view.load(content(), start + blank.length)
  }
  async function runPageClipboard(command: ClipboardCommand) {
    const { value: view } = wordView
    const selected = view?.selectedText()
    if (command === 'paste') {
      const read = await readSystemClipboard(view?.pastedFormats)
      if (isReadonly()) return
      // What editors have copied comes as by the keys: as it is.
      if (readClipboardHtmlToken(read.html)) return wordView.value?.paste(read)
      const text = await pastedText(read)
      if (!text) return
      await insertOnPage(text)
      wordView.value?.focus()
    } else {
      if (selected) lastCopied = selected
      if (view?.copy(command) || !selected) return
      await writeSystemClipboard({ plainText: selected }, command === 'cut')
      if (command === 'cut') onPage((view) => view.deleteSelection())
    }
  }

  return {
    select,
    style: computed(() => {
      const text = document.value.length < maxStyledLength ? document.value.content : ''
      return paragraphStyleAt(text, Math.min(selection.value.start, text.length))
    }),
    insertBlock(kind: BlockKind, options?: BlockOptions) {
      if (showsWord.value) onPage((view) => view.insertBlock(kind, options))
      else run(insertBlockCommand(content(), session.getSelection(), kind, options))
    },
    applyStyle(style: ParagraphStyle) {
      if (showsWord.value) onPage((view) => view.setStyle(style))
      else run(paragraphStyleCommand(content(), session.getSelection(), style))
    },
    step(direction: 'undo' | 'redo') {
      if (isReadonly() || (showsWord.value && wordView.value?.step(direction))) return
      session[direction]()
      select(session.getSelection(), 'ifHidden')
    },
    async mark(mark: TextMark) {
      if (isReadonly()) return
      let href: string | undefined
      if (mark === 'link') {
        if (showsWord.value && wordView.value?.takesLink() === false) return
        const range = session.getSelection()
        const known = showsWord.value ? wordView.value?.linkTarget() : linkTargetAt(content(), range)
        const words = showsWord.value ? wordView.value?.selectedText() : content().slice(range.start, range.end)
        const typed = await editorDialogs.prompt(i18n.value.t('markdown.linkPrompt'), {
          title: i18n.value.t('markdown.linkTitle'),
          value: known || writtenAddress(words ?? '') || 'https://',
        })
        if (typed === '' && known && showsWord.value) return onPage((view) => view.removeLink())
        if (!typed) return
        href = fullAddress(typed)
      }
      if (showsWord.value) return onPage((view) => view.mark(mark, href))
      run(markCommand(content(), session.getSelection(), mark, href))
    },
    async runClipboard(command: ClipboardCommand) {
      const range = session.getSelection()
      if (showsWord.value) return runPageClipboard(command)
      if (!showsSource.value) {
        // As the keys do: with links, tables and all looks.
        if (command === 'copy') window.document.execCommand('copy')
        return
      }
      const selected = content().slice(range.start, range.end)
      if (command === 'paste') {
        const text = await pastedText(await readSystemClipboard([markdownType]))
        if (text) run(pasteCommand(content(), range, text))
      } else if (selected) {
        lastCopied = selected
        await writeSystemClipboard({ plainText: selected }, command === 'cut')
        if (command === 'cut') run({ action: { type: 'deleteText', range } })
      }
    },
    /** The page takes what is copied in the source for what it means. */
    markCopied({ clipboardData }: ClipboardEvent) {
      clipboardData?.setData(markdownType, clipboardData.getData('text/plain'))
    },
    /** Rich text and pictures become Markdown; plain text is left to the source view. */
    async pasteRichText(event: ClipboardEvent) {
      const { clipboardData } = event
      if (isReadonly() || !clipboardData) return
      const [html, plainText] = [clipboardData.getData('text/html'), clipboardData.getData('text/plain')]
      const markdown = clipboardData.getData(markdownType)
      if (showsWord.value) {
        const { value: view } = wordView
        const pictures = dataTransferImages(clipboardData)
        // Charts come with a picture of them, and have no other place here.
        if (pictures.length > 0 && readClipboardHtmlToken(html) && view?.takesWhole(clipboardData, true) === false) {
          event.preventDefault()
          event.stopPropagation()
          return view?.insertPictures(pictures)
        }
        // What comes from a document or a sheet says more than its text, and the page takes it as it is if it can.
        const isWebs = clipboardData.types.every((type) => type.startsWith('text/')) && !readClipboardHtmlToken(html)
        // HTML may tell the lines of code in another way than their text.
        if (isWebs && html && plainText && view?.isInCode()) {
          event.preventDefault()
          event.stopPropagation()
          return view.paste({ ...emptyReadResult, plainText })
        }
        const isForeign = isWebs || view?.takesWhole(clipboardData) === false
        const isSource = !html && !isWords.test(markdown)
        const text = !isForeign ? undefined : isSource ? markdown : importToPage(html, plainText)
        const fits = view?.takesBlocks() || (!isWebs && isPicture.test(text ?? ''))
        if (text === undefined || !fits) return
        event.preventDefault()
        event.stopPropagation()
        return insertOnPage(hasVectorPictures({ html }) ? await richTextOf(html, plainText) : text)
      }
      // The preview is there to be read.
      if (!showsSource.value) return
      const images = dataTransferImages(clipboardData)
      const isPlain = !html || markdown === plainText
      const item = isPlain ? pasteOverItem(content(), session.getSelection(), plainText) : undefined
      if (item) {
        event.preventDefault()
        event.stopPropagation()
        return run(item)
      }
      // Copied in a source, it is plain text as well.
      if (markdown && markdown === plainText) return
      // A page with pictures is copied by a command, whose Markdown browsers keep from this event.
      if (!markdown && readClipboardHtmlToken(html)) {
        event.preventDefault()
        event.stopPropagation()
        const given = readDataTransfer(clipboardData, [markdownType])
        const read = async () => markdownOf(await withLostFormats(given, [markdownType]))
        const text = await withHandsHeld(read).catch(onError)
        if (text) run(pasteCommand(content(), session.getSelection(), text))
        return
      }
      const pictures = !markdown && arePictures({ html, plainText, images }) ? picturesToMarkdown(images) : undefined
      const rich = pictures ? undefined : markdown || importRichText(html, plainText)
      if (!pictures && rich === undefined) return
      event.preventDefault()
      event.stopPropagation()
      const isDrawn = !markdown && hasVectorPictures({ html })
      const waited = pictures ?? (isDrawn ? richTextOf(html, plainText) : undefined)
      const text = waited ? await withHandsHeld(() => waited).catch(onError) : rich
      if (text !== undefined) run(pasteCommand(content(), session.getSelection(), text))
    },
    /** Pictures that are dragged to the source go into the text, as pasted ones do; on the preview, below what is there. */
    async dropPictures(event: DragEvent) {
      const { target, dataTransfer, type } = event
      const pane = target instanceof Element && target.closest('.cm-editor, .qrn-kit-ui-markdown-preview')
      if (!pane || isReadonly() || !carriesPictures(event)) return
      event.preventDefault()
      if (type !== 'drop') return
      event.stopPropagation()
      // The view would write their bytes. It doesn't hear of the drop, and would go on showing where it was to land.
      target.dispatchEvent(new DragEvent('dragend', { bubbles: true }))
      const isOnSource = pane.matches('.cm-editor')
      const offset = isOnSource
        ? sourceEditor.value!.offsetAt(event)
        : preview.value!.offsetAtPoint(event.clientX, event.clientY)
      const text = await picturesToMarkdown(dataTransferImages(dataTransfer)).catch(onError)
      if (text === undefined) return
      const at = Math.min(offset ?? Infinity, content().length)
      run(isOnSource ? pasteCommand(content(), { start: at, end: at }, text) : pasteBelowCommand(content(), at, text))
    },
    async editFrontMatter() {
      if (isReadonly()) return
      try {
        const added = addFrontMatterCommand(content(), fileName())
        if (added) state.apply(added.action, { selection: session.getSelection() })
      } catch (error) {
        onError(error)
        return
      }
      if (showsWord.value) {
        await wordView.value?.ready()
        wordView.value?.focusFrontMatter()
        return
      }
      if (!showsSource.value) wantedMode.value = 'source'
      await nextTick()
      select({ ...splitFrontMatter(content())!.contentRange, direction: 'forward' }, true)
      sourceEditor.value?.focus()
    },
    /** `line` is that of the preview, which follows the text after a pause. False when the task is gone by now. */
    toggleTask(line: number): boolean {
      const action = structure.value && toggleTaskAction(content(), line, structure.value.source)
      if (action) state.apply(action)
      return !!action
    },
  }
}

export type MarkdownEditing = ReturnType<typeof useEditing>
