/*
 * Builds the row of the status bar as one computed list, so it follows the page, the counts, the
 * selection and the state of saving by itself. The list starts with page, counts and language; the
 * mode is then put before them, and tracking, saving and the number of differences are added
 * behind. A refused write goes in last and so ends up foremost. The helpers only read the editor
 * and change nothing.
 */
import { computed, type ComputedRef } from 'vue'
import { classifyScript, isEastAsianLanguage, isEastAsianScript } from '@/text/scripts'
import type { StatusBarItem } from '@/ui/shell'
import { letterAt } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** What the status bar says, the page first. */
export function useDocxStatusItems(
  editor: Pick<
    DocxEditorController,
    | 'tr'
    | 'i18n'
    | 'snapshot'
    | 'selectionFormat'
    | 'pageStatus'
    | 'statistics'
    | 'frame'
    | 'readonlySurface'
    | 'writeRefusalStatus'
    | 'trackingEnabled'
    | 'props'
    | 'comparedOriginal'
    | 'compareDiffs'
  >,
): ComputedRef<readonly StatusBarItem[]> {
  const { tr } = editor
  /** One word, many words. */
  const counted = (id: 'word' | 'character' | 'block' | 'change', count: number): StatusBarItem => ({
    id: `${id}s`,
    label: tr(count === 1 ? `docx.status.${id}` : `docx.status.${id}s`, {
      count: editor.i18n.value.number(count),
    }),
  })
  /** Text in East Asian letters has a language of its own, whatever that of the other text is. */
  const languageHere = () => {
    const { document, selection } = editor.snapshot.value
    const letter = selection ? letterAt(document, selection) : ''
    // Without a letter at the selection, the language of the interface decides instead.
    const isEastAsian = letter
      ? isEastAsianScript(classifyScript(letter))
      : isEastAsianLanguage(editor.i18n.value.locale)
    if (!isEastAsian) return document.metadata.language
    const { __eastAsianLanguage, language } = editor.selectionFormat.value
    const known = [__eastAsianLanguage, language, document.settings?.eastAsianLanguage, document.metadata.language]
    // Skips tags that are missing or not East Asian. If none is left although such a letter stands
    // here, the answer is empty, since the document's language would be wrong for it.
    return known.find((tag) => tag && isEastAsianLanguage(tag)) ?? (letter ? '' : document.metadata.language)
  }
  const languageName = () => {
    const language = languageHere()
    if (!language) return ''
    try {
      // A malformed tag makes `of` throw; the raw tag is then shown, so a bad value in the
      // document can't break the whole bar.
      return new Intl.DisplayNames([editor.i18n.value.locale], { type: 'language' }).of(language) ?? language
    } catch {
      return language
    }
  }

  /** What the document's protection leaves open. */
  const allowedMode = () => {
    // A mode counts only while it is enforced; modes other than the three below are shown as
    // editing.
    const { enforcement, mode } = editor.snapshot.value.document.documentProtection ?? {}
    if (enforcement !== true) return 'editing'
    return mode === 'comments'
      ? 'commentsOnly'
      : mode === 'forms'
        ? 'formsOnly'
        : mode === 'readOnly'
          ? mode
          : 'editing'
  }

  return computed(() => {
    const { current, total } = editor.pageStatus.value
    const { words, characters, blocks } = editor.statistics.value
    const { value: refusal } = editor.writeRefusalStatus
    const items: StatusBarItem[] = [
      { id: 'page', label: total ? tr('docx.status.page', { current, total }) : '', isSpoken: true },
      counted('word', words),
      counted('character', characters),
      counted('block', blocks),
      { id: 'language', label: languageName() },
    ]
    // The order decides: comparing wins over a read-only surface, and that wins over the
    // document's protection.
    const mode = editor.comparedOriginal.value ? 'comparing' : editor.readonlySurface.value ? 'readOnly' : allowedMode()
    items.unshift({ id: 'mode', label: tr(`docx.status.${mode}`) })
    if (!editor.readonlySurface.value) {
      if (editor.trackingEnabled.value)
        items.push({ id: 'tracking', label: tr('docx.status.tracking'), tone: 'warning' })
      const { value: saving } = editor.frame.saving
      if (saving) items.push({ id: 'save', ...saving, isSpoken: true })
    }
    if (editor.comparedOriginal.value) {
      const { length } = editor.compareDiffs.value
      items.push({ ...counted('change', length), tone: length > 0 ? 'warning' : 'success' })
    }
    // In front, since the items at the end are the first to go where there is no room.
    if (refusal) items.unshift(refusal)
    return items
  })
}
