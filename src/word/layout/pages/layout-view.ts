import { projectDocumentTableStyles, type WordDocument } from '@/word/model'
import type { RevisionsView } from '../page'

/** The document as a view lays it out. Blocks that the view leaves as they are stay the same objects. */
export function layoutView(document: WordDocument, _view: RevisionsView): WordDocument {
  return projectDocumentTableStyles(document)
}
