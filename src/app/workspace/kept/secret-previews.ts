import type { DraftRecord } from '../../host/draft-record'
import { updateRecord } from './recent-list'
import type { Workspace } from '../workspace'

const doneKey = 'vornix.previews-of-secrets-removed'

/** PDF files name their encryption at the end, or in the list of objects that the end leads to. */
async function isEncryptedPdf({ blob }: DraftRecord): Promise<boolean> {
  const end = await blob.slice(-2048).text()
  const list = Number(/startxref\s+(\d+)\s+%%EOF\s*$/.exec(end)?.[1])
  return `${end}${await blob.slice(list || 0, (list || 0) + 4096).text()}`.includes('/Encrypt')
}

/** Earlier versions kept a readable picture of documents that only open by a password. It goes, once. */
export async function removeSecretPreviews(workspace: Workspace): Promise<void> {
  if (localStorage.getItem(doneKey)) return
  for (const record of workspace.state.records) {
    if (record.format !== 'pdf' || !record.preview) continue
    if (await isEncryptedPdf(record)) await updateRecord(workspace, record.id, { preview: undefined })
  }
  localStorage.setItem(doneKey, '1')
}
