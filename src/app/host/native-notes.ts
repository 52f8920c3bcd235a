import { nativeHost, type NativeNotesResult, sendSlices } from '@/core/host'
import { AppFailure } from '../failure'

/** Hands a notebook to the phone's own notes screen and waits until the person leaves it. */
export async function saveNativeNotes(
  notebook: Blob,
  fileName: string,
  id: string,
  readonly: boolean,
): Promise<NativeNotesResult> {
  const host = nativeHost()
  if (!host?.editNativeNotes) throw new AppFailure('host.noNotes')
  const transferId = await host.beginSave(fileName)
  if (!transferId) throw new AppFailure('host.notesTransferFailed')
  try {
    if (!(await sendSlices(notebook, (base64) => host.appendSaveChunk(transferId, base64)))) {
      throw new AppFailure('host.notesTransferFailed')
    }
    return await host.editNativeNotes(transferId, id, readonly)
  } catch (error) {
    host.abortSave(transferId)
    throw error
  }
}
