/*
 * Decides which attributes a tracked row or cell gets in the chosen view of revisions. The
 * original view is settled first, then views without marks and hidden authors, and what remains
 * gets a colour, an id and a title. Undefined means that there is no revision; an empty object
 * means that it is shown plainly.
 */
import type { TextKey } from '@/ui/base'
import type { MarkRevision } from '@/word/model'
import { wordAttributes as marks } from '../marks'
import type { WordRendering } from '../rendering'
import { cellColors } from '../review/markup-options'
import { isMarkedView, isRevisionAuthorShown } from '../review/review-display'

/** How a tracked row or cell is shown: left out, as it will be, or in the colour of its change. */
export function tableRevisionPresentation(
  revision: MarkRevision | undefined,
  { revisionsView, review }: WordRendering,
  translate: (key: TextKey) => string,
): Record<string, unknown> | undefined {
  if (!revision) return undefined
  const isDeleted = revision.type === 'delete'
  const hidden = { hidden: '' }
  // Deleted cells were part of the original, unless the deletion also carries an insertion: then
  // they came later and stay hidden like inserted ones.
  if (revisionsView === 'original') return isDeleted && !revision.insertion ? {} : hidden
  const { preferences } = review
  // Without marks the change looks accepted: deletions vanish, insertions stand as plain cells.
  if (!isMarkedView(revisionsView) || !isRevisionAuthorShown(preferences, revision.author, 'insertDelete')) {
    return isDeleted ? hidden : {}
  }
  const color = cellColors[isDeleted ? preferences.deletedCellColor : preferences.insertedCellColor]
  return {
    [marks.revisionId]: revision.id,
    'data-word-table-revision': revision.type,
    title: titleOf(revision, translate),
    style: color && `--qrn-kit-docx-table-revision-color:${color}`,
  }
}

/** Who changed it, when, and what was done. */
function titleOf({ author, date, type }: MarkRevision, translate: (key: TextKey) => string): string {
  // A missing or unreadable date gives NaN as its time and is left out of the title, instead of
  // showing as an invalid date.
  const time = new Date(date ?? '')
  const when = Number.isNaN(time.getTime())
    ? undefined
    : time.toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' })
  const what = translate(type === 'delete' ? 'docx.table.deletedCells' : 'docx.table.insertedCells')
  const who = [author, when].filter(Boolean).join(', ')
  return who ? `${who}:\n${what}` : what
}
