import { normalizeRecoveryError } from './recovery-error'

/**
 * Files in records of the browser's database. Private windows and web views without lasting storage may refuse them:
 * their bytes lie in the same field then.
 */
interface StoredBytes {
  readonly fileBytes: ArrayBuffer
  readonly type: string
}

const isStoredBytes = (value: unknown): value is StoredBytes =>
  typeof value === 'object' && value !== null && 'fileBytes' in value && value.fileBytes instanceof ArrayBuffer

let refusesFiles = false

async function withBytes<Row extends object>(record: Row): Promise<Row> {
  const fields = Object.entries(record).map(async ([name, value]: [string, unknown]) => {
    if (!(value instanceof Blob)) return [name, value] as const
    return [name, { fileBytes: await value.arrayBuffer(), type: value.type } satisfies StoredBytes] as const
  })
  return Object.fromEntries(await Promise.all(fields)) as Row
}

/** Stores a record by `store`, which may be called a second time, with bytes in the place of files. */
export async function storeFiles<Row extends object, Answer>(
  record: Row,
  store: (record: Row) => Promise<Answer>,
): Promise<Answer> {
  if (!Object.values(record).some((value) => value instanceof Blob)) return store(record)
  if (refusesFiles) return store(await withBytes(record))
  try {
    return await store(record)
  } catch (error) {
    // Browsers write bytes before they see that there is no room: a full device would become fuller with each attempt.
    if (normalizeRecoveryError(error).code === 'quota-exceeded') throw error
    // Whatever else went wrong goes wrong again, and is said then.
    const answer = await store(await withBytes(record))
    refusesFiles = true
    return answer
  }
}

/** A stored record with its files, however they were stored. */
export function restoreFiles<Row>(record: Row): Row {
  if (typeof record !== 'object' || record === null || !Object.values(record).some(isStoredBytes)) return record
  const fields = Object.entries(record).map(([name, value]: [string, unknown]) => [
    name,
    isStoredBytes(value) ? new Blob([value.fileBytes], { type: value.type }) : value,
  ])
  return Object.fromEntries(fields) as Row
}
