/*
 * Hands the grid's selection and clipboard to connected applications through the shared element
 * adapter. Copying reads the current selection and pasting goes through the grid's own clipboard,
 * so this code holds no cell logic itself. Around these stand the guards: whether the workbook can
 * be edited, whether it is still the same session, and whether somebody is typing in a cell.
 */
import { type AiCommandInput, aiError, type AiTransferAdapter, personWritingConflict } from '@/core/ai'
import { OFFICE_IMAGES_MIME_TYPE, OFFICE_TABLE_MIME_TYPE } from '@/graphics/payloads'
import { createElementTransferAdapter } from '@/ui/canvas'
import { unlessSomebodyTypes } from '@/ui/document'
import type { GridSelection } from '../grid/grid-selection'
import type { WorkbookBinding } from '../workbook-binding'
import type { GridClipboard } from './grid-clipboard'
import { SPREADSHEET_MIME_TYPE } from './spreadsheet-payload'

const ACCEPTED = [
  SPREADSHEET_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
  'image/svg+xml',
  'image/bmp',
  'text/html',
  'text/plain',
]

/** Connected applications take and give cells as a person copies and pastes them. */
export function createWorkbookTransferAdapter(
  workbook: WorkbookBinding,
  selection: GridSelection,
  clipboard: Pick<GridClipboard, 'content' | 'paste'>,
  /** Whether a cell has the caret, which the rest of its text would leave. */
  isTyping: () => boolean,
): AiTransferAdapter<AiCommandInput> {
  return createElementTransferAdapter<AiCommandInput>({
    accept: () => ACCEPTED,
    capture() {
      const { start, end } = selection.range.value
      // Both ends belong to the range, so rows 2 to 4 count as 4 - 2 + 1 = 3.
      const rows = end.row - start.row + 1
      const place = `${workbook.sheet.value.name}!${selection.selection.value.range}`
      return { formats: clipboard.content(), summary: `${rows} rows from ${place}` }
    },
    readOnly: () => !workbook.isEditable.value,
    // The session is compared by identity: once another one is open or editing is off, the check
    // turns false for the operation that began before.
    captureOperation() {
      const { value: session } = workbook.session
      return () => workbook.session.value === session && workbook.isEditable.value
    },
    // The sheet's id is remembered with the range, since another sheet may be showing by the time
    // the place is restored.
    keepPlace() {
      if (isTyping()) throw personWritingConflict(aiError, { isOpen: true })
      const [{ range }, { id }] = [selection.selection.value, workbook.sheet.value]
      return () => selection.focusRange(range, id)
    },
    focus: unlessSomebodyTypes((target) => {
      const { sheet, anchor } = target as { sheet?: string; anchor?: string }
      // A sheet without an anchor keeps the active address; a target with neither leaves the
      // selection alone.
      if (sheet !== undefined || anchor !== undefined) {
        selection.focusRange(anchor ?? selection.activeAddress.value, sheet)
      }
    }, 'inserted'),
    elementIds: () => [],
    paste: async (content) => ({ inserted: await clipboard.paste(content) }),
    messages: {
      readOnly: 'The workbook is read-only.',
      retired: 'The workbook operation was retired.',
      declined: 'The captured content held nothing to insert.',
    },
  })
}
