/*
 * Lets the user take some pages out of the open PDF: a dialog asks for the page range, the pages
 * become a blob, and the host delivers it as a new file. One abort controller per run links the
 * dialog and the extraction to the document, so that a change of document or the end of the scope
 * stops both. The busy flag keeps a second run from starting meanwhile.
 */
import { onScopeDispose, ref, watch } from 'vue'
import { requestFileDelivery } from '@/core/host'
import { type EditorI18nHolder, failureText, type TextKey } from '@/ui/base'
import { useEditorDialogs } from '@/ui/controls'
import { extractPdfPages } from './operations'
import { parsePdfPageSelection } from './page-selection'
import type { PdfViewerDocument } from '../document/open-document'

export interface PdfExtractionInput {
  readonly document: () => PdfViewerDocument | undefined
  readonly bytes: () => Promise<Uint8Array>
  readonly disabled: () => boolean
  readonly activePage: () => number
  readonly fileName: () => string
}

/** Asks for pages and hands them on as a file of their own. */
export function usePdfPageExtraction(input: PdfExtractionInput, i18n: EditorI18nHolder) {
  const busy = ref(false)
  const dialogs = useEditorDialogs()
  let running: AbortController | undefined
  watch(input.document, () => running?.abort())
  onScopeDispose(() => running?.abort())

  async function extract(): Promise<void> {
    const document = input.document()
    if (!document || busy.value || input.disabled()) return
    busy.value = true
    const { signal } = (running = new AbortController())
    const t = (key: TextKey, values?: Readonly<Record<string, unknown>>) => i18n.value.t(key, values)
    const title = t('pdf.extractPages')
    try {
      const count = document.pageCount
      const answer = await dialogs.prompt(t('pdf.extractRange'), {
        title,
        signal,
        description: t('pdf.extractDescription'),
        confirmLabel: t('common.saveAs'),
        value: String(input.activePage()),
        placeholder: '2-5,8',
        required: true,
        // Parses just to see whether the text is refused. The answer is parsed again below,
        // against the same page count.
        validate(text: string) {
          try {
            parsePdfPageSelection(text, count)
            return ''
          } catch {
            return t('pdf.extractInvalidPages', { count })
          }
        },
      })
      // The dialog may have been open for long, so what was checked at the start is checked again.
      if (answer === null || signal.aborted || input.disabled()) return
      const { blob } = await extractPdfPages(await input.bytes(), parsePdfPageSelection(answer, count), {
        signal,
        ...(document.password !== undefined && { password: document.password }),
      })
      if (signal.aborted) return
      // Report.PDF gives Report-selected-pages.pdf.
      const fileName = `${input.fileName().replace(/\.pdf$/i, '')}-selected-pages.pdf`
      // A part of the document: its changes aren't saved by this.
      await requestFileDelivery({ blob, fileName, intent: 'export' })
    } catch (error) {
      // An aborted run ends silently, since nobody waits for its result.
      if (signal.aborted || (error as Error).name === 'AbortError') return
      await dialogs.alert(failureText(i18n.value, error, 'pdf'), { title })
    } finally {
      busy.value = false
    }
  }
  return { busy, extract }
}
