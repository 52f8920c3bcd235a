import type { RecoveryRecord } from './recovery-store'

const nameOf = ({ format, fileName }: { readonly format: string; readonly fileName: string }) =>
  JSON.stringify([format, fileName])

/** The places of chosen snapshots, by the documents that are being opened for them. */
const chosen = new Map<string, string>()

/** Somebody goes on with kept work: the document that opens under this name takes it without asking again. */
export function chooseKeptWork(record: Pick<RecoveryRecord, 'format' | 'documentId'>, fileName: string): void {
  chosen.set(nameOf({ format: record.format, fileName }), record.documentId)
}

/** The `documentId` of the work that was chosen for a document; only the first who asks gets it. */
export function takeChosenWork(document: { readonly format: string; readonly fileName: string }): string | undefined {
  const name = nameOf(document)
  const documentId = chosen.get(name)
  chosen.delete(name)
  return documentId
}
