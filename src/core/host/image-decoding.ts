import { type NativeHost, nativeHost } from './native-host'
import { readSlices, sendSlices } from './slices'

type ImageDecoder = Required<
  Pick<
    NativeHost,
    'beginImageDecode' | 'appendImageDecodeChunk' | 'finishImageDecode' | 'readImageDecodeChunk' | 'disposeImageDecode'
  >
>

/** Has the phone decode a picture that the web view can't, such as HEIC. Gives a JPEG, or null where that fails. */
export async function decodeImageNatively(picture: Blob): Promise<Blob | null> {
  const host = nativeHost()
  if (!host || !decodesImages(host)) return null
  let handle = ''
  try {
    handle = await host.beginImageDecode()
    if (!handle) return null
    if (!(await sendSlices(picture, (base64) => host.appendImageDecodeChunk(handle, base64)))) return null
    const size = Number(await host.finishImageDecode(handle))
    if (!Number.isSafeInteger(size) || size <= 0) return null
    const slices = await readSlices(size, (offset, length) => host.readImageDecodeChunk(handle, offset, length))
    return slices ? new Blob(slices, { type: 'image/jpeg' }) : null
  } catch {
    // The caller tries something else or says that the picture can't be read.
    return null
  } finally {
    if (handle) host.disposeImageDecode(handle)
  }
}

function decodesImages(host: NativeHost): host is NativeHost & ImageDecoder {
  return !!(
    host.beginImageDecode &&
    host.appendImageDecodeChunk &&
    host.finishImageDecode &&
    host.readImageDecodeChunk &&
    host.disposeImageDecode
  )
}
