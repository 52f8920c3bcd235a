import { computed, type Ref, ref, watch, type WritableComputedRef } from 'vue'
import type { RevisionsView } from '../../layout'
import { defaultRevisionMarkup, normalizeRevisionMarkup, type RevisionMarkupOptions } from './markup-options'

const STORAGE_KEY = 'quarnel.docx.revisionMarkup'

/** What a document itself says about which changes it shows. */
export type ShownChanges = Pick<RevisionMarkupOptions, 'showComments' | 'showInsertionsDeletions' | 'showFormatting'>

function readStored(): RevisionMarkupOptions {
  try {
    return normalizeRevisionMarkup(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null'))
  } catch {
    // Without storage, or with something else in it, the defaults hold.
    return defaultRevisionMarkup()
  }
}

/**
 * A person's options, kept from one document to the next. Where the document has its own choice of what is shown, that
 * choice is read and written instead.
 */
export function useRevisionMarkupOptions(
  documentOverrides: Ref<ShownChanges | undefined>,
): WritableComputedRef<RevisionMarkupOptions> {
  const stored = ref(readStored())
  watch(stored, (options) => {
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(options))
    } catch {
      // The options hold until the editor is closed.
    }
  })
  return computed({
    get: () => ({ ...stored.value, ...documentOverrides.value }),
    set(options) {
      if (!documentOverrides.value) {
        stored.value = options
        return
      }
      const { showComments, showInsertionsDeletions, showFormatting } = options
      documentOverrides.value = { showComments, showInsertionsDeletions, showFormatting }
      const own = stored.value
      stored.value = {
        ...options,
        showComments: own.showComments,
        showInsertionsDeletions: own.showInsertionsDeletions,
        showFormatting: own.showFormatting,
      }
    },
  })
}

export type ReviewDisplayMode = 'simple' | 'all' | 'none' | 'original'

/**
 * What pages are laid out and drawn by: "markup" with the deleted text in its lines, "all" with deletions beside the page
 * and the other changes marked.
 */
export function revisionsViewFor(
  mode: ReviewDisplayMode,
  { showInsertionsDeletions, showFormatting, balloons }: Pick<RevisionMarkupOptions, keyof ShownChanges | 'balloons'>,
): RevisionsView {
  if (mode === 'original') return 'original'
  if (mode !== 'all' || (!showInsertionsDeletions && !showFormatting)) return 'final'
  return showInsertionsDeletions && balloons !== 'balloons' ? 'markup' : 'all'
}
