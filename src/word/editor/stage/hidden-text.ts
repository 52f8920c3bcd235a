/*
 * Searches a document for hidden text and settles whether the editor shows it. The showHiddenText
 * prop decides first and rules out any question; without it, an answer kept in localStorage
 * applies, and failing that a prompt opens. considerHiddenText starts this after a document is
 * opened, and answerHiddenText ends it by closing the prompt and passing the choice to the editor.
 */
import { ref, type Ref, watch } from 'vue'
import {
  type HeaderFooter,
  type InlineNode,
  childrenOf,
  resolveParagraphFormats,
  resolveRunTextFormat,
  type TextFormat,
  walkBlocks,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { noteParagraphs } from '@/word/layout'
import type { DocxEditorController } from '../editor-context'

/** Whether any text of the document is hidden; hidden table rows count unless they are left out. */
export function containsHiddenText(
  document: WordDocument,
  { includeHiddenRows = true }: { readonly includeHiddenRows?: boolean } = {},
): boolean {
  const { styles } = document
  // The paragraph's text format goes down unchanged through nested nodes, and each text resolves
  // its own format against it. Empty text never counts as hidden.
  const isHidden = (nodes: readonly InlineNode[], inherited: TextFormat): boolean =>
    nodes.some((node) => {
      const isText = node.type === 'text' && node.text !== ''
      if (isText && resolveRunTextFormat(styles, node.format, inherited).hidden) return true
      // A drawing can carry text boxes with blocks of their own, so the search goes back to holds,
      // which resolves their paragraph formats afresh.
      if (node.type === 'inlineDrawing' && node.elements.some(({ textBlocks = [] }) => holds(textBlocks))) return true
      return isHidden(childrenOf(node) ?? [], inherited)
    })
  const holds = (blocks: readonly WordBlock[]): boolean => {
    let found = false
    walkBlocks(blocks, (block) => {
      // Without this return, a later paragraph with no hidden text would set found back to false.
      if (found) return
      if (block.type === 'paragraph') {
        found = isHidden(block.children, resolveParagraphFormats(styles, block).textFormat)
      } else if (block.type === 'table') found = includeHiddenRows && block.rows.some(({ hidden }) => hidden === true)
    })
    return found
  }
  // The defaults let an absent header, footer or page variant count as empty. First and even page
  // content is searched whether or not the section uses it.
  const isRegionHidden = ({ content = [], firstPageContent = [], evenPageContent = [] }: HeaderFooter = {}) =>
    [...content, ...firstPageContent, ...evenPageContent].some(
      ({ runs, textFormat, table }) =>
        runs.some((run) =>
          run.type === 'object'
            ? isHidden([run.node], {})
            : resolveRunTextFormat(styles, run.format, textFormat).hidden === true,
        ) ||
        (table !== undefined && holds([table])),
    )
  return (
    holds(document.blocks) ||
    document.footnotes.some((note) => holds(noteParagraphs(note, 'footnote'))) ||
    document.endnotes.some((note) => holds(noteParagraphs(note, 'endnote'))) ||
    document.sections.some(({ header, footer }) => isRegionHidden(header) || isRegionHidden(footer))
  )
}

const STORAGE_KEY = 'quarnel.docx.hiddenText'

export interface HiddenTextChoice {
  /** The document has hidden text, and nobody said yet what to do with it. */
  readonly hiddenTextPromptOpen: Ref<boolean>
  /** What a person always wants; null to be asked. */
  readonly rememberedHiddenText: Ref<boolean | null>
  /** What marks characters without a shape is open in the ribbon; the choice can be changed there. */
  readonly nonPrintingOpen: Ref<boolean>
  answerHiddenText(isShown: boolean, isRemembered: boolean): void
  clearHiddenTextPreference(): void
  /** Once a document has been opened. */
  considerHiddenText(): void
}

/**
 * Anything but the two known words reads as null, and so does storage that the browser refuses to
 * open; the person is then asked.
 */
function readPreference(): boolean | null {
  try {
    const stored = localStorage.getItem(STORAGE_KEY)
    return stored === 'show' ? true : stored === 'hide' ? false : null
  } catch {
    return null
  }
}

export function useDocxHiddenText(
  editor: Pick<
    DocxEditorController,
    'props' | 'snapshot' | 'nonPrinting' | 'setNonPrinting' | 'captureDocumentOperation'
  >,
): HiddenTextChoice {
  const hiddenTextPromptOpen = ref(false)
  const rememberedHiddenText = ref(readPreference())
  function remember(answer: boolean | null) {
    rememberedHiddenText.value = answer
    try {
      if (answer === null) localStorage.removeItem(STORAGE_KEY)
      else localStorage.setItem(STORAGE_KEY, answer ? 'show' : 'hide')
    } catch {
      // The answer holds until the editor is closed.
    }
  }
  // Both true and false are decisions and are applied at once and on each change; undefined leaves
  // the editor's setting alone.
  watch(
    () => editor.props.showHiddenText,
    (isShown) => isShown === undefined || editor.setNonPrinting('hiddenText', isShown),
    { immediate: true },
  )
  return {
    hiddenTextPromptOpen,
    rememberedHiddenText,
    nonPrintingOpen: ref(false),
    answerHiddenText(isShown, isRemembered) {
      hiddenTextPromptOpen.value = false
      editor.setNonPrinting('hiddenText', isShown)
      if (isRemembered) remember(isShown)
    },
    // This forgets the answer for later documents but neither changes what is shown now nor opens
    // the prompt.
    clearHiddenTextPreference: () => remember(null),
    considerHiddenText() {
      // A prompt left open for an earlier document must not stay over the new one.
      hiddenTextPromptOpen.value = false
      if (editor.props.showHiddenText !== undefined) return
      // Taken before the wait, so that the callback can tell a second later whether it still
      // applies.
      const isCurrent = editor.captureDocumentOperation()
      // Long documents are shown first and read through afterwards.
      setTimeout(() => {
        if (!isCurrent() || editor.nonPrinting.hiddenText) return
        // A hidden table row is no reason to ask by itself, so the row flag is left out here.
        if (!containsHiddenText(editor.snapshot.value.document, { includeHiddenRows: false })) return
        // The comparison is with null because false is an answer too: it means hide.
        if (rememberedHiddenText.value === null) hiddenTextPromptOpen.value = true
        else editor.setNonPrinting('hiddenText', rememberedHiddenText.value)
      }, 1000)
    },
  }
}
