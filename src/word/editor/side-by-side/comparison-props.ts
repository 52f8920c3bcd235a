import type { TextHighlight } from '@/word/canvas'

/** What a host says of comparing documents. */
export interface ComparisonProps {
  /** False leaves the commands out. */
  compareDocuments?: boolean
  /** The host's own way to choose a document; nothing when none was chosen. */
  compareDocumentPicker?:
    | ((
        side: 'original' | 'revised',
      ) => Promise<File | { readonly blob: Blob; readonly name: string } | null | undefined>)
    | null
  /** Marks what differs in both documents. */
  compareHighlight?: boolean
  /** Both documents scroll together. */
  compareSyncScroll?: boolean
  /** Leaves out differences of format. */
  compareContentOnly?: boolean
  /** Marks single words; otherwise whole paragraphs. */
  compareWordLevel?: boolean
  /** The names of the files unless given. */
  compareOriginalLabel?: string
  compareCurrentLabel?: string
  /** False keeps the older document beside the open one. */
  compareDismissible?: boolean
  /** Places in the text that a translation is about. */
  translationSourceMarks?: readonly TextHighlight[]
}
