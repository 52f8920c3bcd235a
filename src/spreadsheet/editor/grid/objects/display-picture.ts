/*
 * Gives an image element its source for a drawing and renews it when the drawing or its assets
 * change. Ordinary images pass straight through, while a metafile is rendered to a PNG in the
 * background and shown by an object URL, which is revoked once it is replaced or the scope ends.
 * Both paths share `last`: the effect sets it, and a finished rendering counts only while its
 * source still equals it.
 */
import { onScopeDispose, shallowRef, type ShallowRef, watchEffect } from 'vue'
import { drawingAssets, type DrawingRecord } from '../../../session'

/** Metafiles, which browsers don't show. */
const isMetafile = (source: string) =>
  /^data:(?:image\/(?:x-)?[ew]mf|application\/x-(?:ms)?(?:metafile|[ew]mf))\b/i.test(source)

/** What an image element shows for a picture of a sheet. Metafiles are drawn when they are first needed. */
export function useDisplayPicture(drawing: () => DrawingRecord): Readonly<ShallowRef<string | undefined>> {
  const shown = shallowRef<string>()
  let made: string | undefined
  let last = ''
  const release = () => {
    if (made) URL.revokeObjectURL(made)
    made = undefined
  }

  async function draw(source: string) {
    try {
      const [{ renderMetafileBlobToPng }, blob] = await Promise.all([
        import('@/graphics/metafile/view'),
        fetch(source).then((answer) => answer.blob()),
      ])
      const { anchor } = drawing()
      const picture = await renderMetafileBlobToPng(blob, { width: Math.max(1, Math.round(anchor.width * 2)) })
      if (source !== last || !picture) return
      release()
      shown.value = made = URL.createObjectURL(picture.blob)
    } catch (error) {
      // The frame keeps its place with the picture's name.
      console.warn('A metafile of the sheet can’t be drawn', error)
    }
  }

  const arrivals = shallowRef(0)
  const stop = drawingAssets.subscribe(() => arrivals.value++)
  watchEffect(() => {
    // Read only so that the effect depends on the counter and looks the source up again after each
    // notice.
    void arrivals.value
    const { data } = drawing()
    const source = data ? drawingAssets.displaySrc(data) : ''
    // Moving a drawing can rerun the effect too; an unchanged source keeps the picture already
    // made.
    if (source === last) return
    last = source
    release()
    shown.value = isMetafile(source) ? undefined : source || undefined
    if (isMetafile(source)) void draw(source)
  })
  onScopeDispose(() => {
    // A metafile's source is never empty, so a rendering still under way now fails its comparison
    // and creates no URL that would stay unrevoked.
    last = ''
    stop()
    release()
  })
  return shown
}
