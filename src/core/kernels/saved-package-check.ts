import { assertOfficePackageIntegrity } from '@/ooxml'

export interface SavedPackage {
  readonly file: Blob
  readonly fileName: string
  readonly opened?: Blob
}

/** The first fault that a saved file has and the opened one hadn't. */
export async function newFaultOf({ file, fileName, opened }: SavedPackage): Promise<string | undefined> {
  const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())
  // Somebody may have changed or deleted it on the disk meanwhile.
  const before = opened && (await bytesOf(opened).catch(() => undefined))
  const bytes = await bytesOf(file)
  try {
    assertOfficePackageIntegrity(bytes, fileName, before)
    return undefined
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  }
}
