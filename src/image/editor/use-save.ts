/*
 * Makes files from the current picture and its edits and notes when one of them counts as saved.
 * `exportFile` picks the pixels to start from, then either passes a file on untouched or renders
 * it anew in the target format. Saving and downloading wrap it in `savedBy`, which compares the
 * picture before and after the delivery. A picture with a vector session may first need to be
 * turned into pixels, for which the person can be asked.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type FileDeliveryIntent, whileSaving } from '@/core/host'
import type { EditorI18nHolder, TextIn } from '@/ui/base'
import { useFileDelivery } from '@/ui/document'
import {
  defaultImageState,
  exportedName,
  fileExtension,
  imageStateHasEdits,
  ownOutputFormat,
  type ImageEditState,
} from '../model'
import { renderImage } from '../pipeline'
import { normalizeImageFormat } from '../session/export'
import { pictureAsPdf } from '../session/picture-pdf'
import type { ImageSourceController } from '../source/use-image-source'
import { metafileRasterSize, renderMetafileSession, type RenderMetafileSessionOptions } from '../vector/session'
import { snapshotKey, type EditHistory } from './use-edit-history'

/** Settings for one file, which leave the editor's own alone. */
export type ImageOutput = Partial<Pick<ImageEditState, 'format' | 'quality' | 'maxDimension'>>

export interface SaveOptions {
  readonly signal?: AbortSignal
  /**
   * Only a result of exactly false, awaited if need be, says that the file was not kept; returning
   * nothing counts as saved.
   */
  readonly deliver?: (blob: Blob) => unknown
}

export interface ExportOptions {
  readonly signal?: AbortSignal
  readonly output?: ImageOutput
}

interface SavePorts {
  readonly source: ImageSourceController
  readonly history: EditHistory
  readonly i18n: EditorI18nHolder
  /** Asks for the pixels that a vector picture becomes in this file; nothing when the person declines. */
  askForPixels(operation: string): Promise<RenderMetafileSessionOptions | undefined>
  notify(): void
  /** A file holds the picture as it is. */
  onSaved(): void
}

const pixelFormats = ['png', 'jpeg', 'jpg', 'webp']

/** Turns the editor's picture into files. */
export function useImageSave({ source, history, i18n, askForPixels, notify, onSaved }: SavePorts) {
  const text = (key: TextIn<'imageEditor'>) => i18n.value.t(`imageEditor.${key}`)
  const giveAway = useFileDelivery()

  /** The picture that pixel work starts from, and the loaded file where nothing about it changed. */
  async function pictureFor(format: string, state: ImageEditState): Promise<{ picture?: Blob; original?: Blob }> {
    // Without a vector session the shown pixels are the start. The loaded file takes their place
    // only if there are no edits and both have the same type; a wish for another format is no edit
    // here.
    const { session, originalBlob, shownBlob, name, changedTexts } = source
    if (!session.value) {
      // A photo that lay on its side is shown in pixels of its own.
      const isAsLoaded = !imageStateHasEdits({ ...state, format: 'original' })
      const isLoaded = originalBlob.value?.type === shownBlob.value?.type
      return { picture: isAsLoaded && isLoaded ? originalBlob.value : shownBlob.value }
    }
    const isOwnFormat = format === '' || format === 'image' || format === 'original'
    // For its own format the extension of the name decides: `plan.emf` doesn't want pixels,
    // `plan.png` does and is drawn at the computed size without a question.
    const wantsPixels = pixelFormats.includes(isOwnFormat ? fileExtension(name.value) : format)
    const current = session.value
    const render = async (options: RenderMetafileSessionOptions) => ({
      picture: (await renderMetafileSession(current, options)).blob,
    })
    if (wantsPixels) return render(metafileRasterSize(current))
    // An untouched vector picture goes out as the very file that was loaded, so nobody is asked
    // for pixels.
    if (isOwnFormat && changedTexts.value.size === 0 && !imageStateHasEdits(state))
      return { original: originalBlob.value }
    const options = await askForPixels(text('saveOrExport'))
    // Declining looks like any other abort: `downloadFile` turns it into undefined, while
    // `saveFile` rejects with it.
    if (!options) throw new DOMException('Rasterization was cancelled.', 'AbortError')
    return render(options)
  }

  async function exportFile(requested?: string, { signal, output }: ExportOptions = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    const format = normalizeImageFormat(requested)
    // The PDF gets its picture from this same function, so edits, output settings and the signal
    // hold there too.
    if (format === 'pdf') return pictureAsPdf(source.name.value, (own) => exportFile(own, { signal, output }))
    // What was set for this one file wins over the editor's state, which is copied and not
    // changed.
    const state = defaultImageState({ ...history.working.value, ...output })
    const { picture, original } = await pictureFor(format, state)
    // Asking and drawing take time, and the task may have been aborted meanwhile.
    throwIfEditorTaskAborted(signal)
    if (original) return original
    // An answer for the person, not a fault.
    if (!picture) throw Object.assign(new Error(text('noSource')), { code: 'noSource' })
    const isOwnFormat = format === '' || format === 'image' || format === 'original'
    const named = format === 'jpg' ? 'jpeg' : format
    // The format is left out of the question, since the target is compared by itself below. An
    // unedited PNG asked for as PNG is passed on without being compressed again; as WebP it is
    // rendered.
    const hasEdits = imageStateHasEdits({ ...state, format: 'original' })
    const target = isOwnFormat ? await ownOutputFormat(state, source.name.value, picture) : named
    if (target !== 'png' && target !== 'jpeg' && target !== 'webp') throw new Error(text('unsupportedOutput'))
    if (!hasEdits && picture.type === `image/${target}`) return picture
    return renderImage(picture, state, { format: target, ...(signal && { signal }) })
  }

  /** Runs a delivery; the picture counts as saved when it is still the same and the delivery says so. */
  async function savedBy<Result>(work: () => Promise<{ result: Result; isSaved: boolean }>): Promise<Result> {
    // Taken before the work begins. What is edited during a slow save is not in the file, so the
    // later state differs from this key and stays unsaved.
    const key = snapshotKey(history.current.value)
    const loaded = source.originalBlob.value
    const { result, isSaved } = await work()
    // If another picture was loaded meanwhile, the key belongs to the old one and must not mark
    // the new one as saved.
    if (isSaved && loaded === source.originalBlob.value) {
      history.savedKey.value = key
      notify()
      // `dirty` now compares with the new key, so this is told only when nothing has changed since
      // the start.
      if (!history.dirty.value) onSaved()
    }
    return result
  }

  return {
    exportFile,
    saveFile: ({ signal, deliver }: SaveOptions = {}): Promise<Blob> =>
      savedBy(async () => {
        const result = await exportFile(undefined, { signal })
        // Without `deliver` the caller takes the file itself, and the picture counts as saved.
        return { result, isSaved: (await deliver?.(result)) !== false }
      }),
    /** Gives a file to the device; nothing when the person cancelled. */
    async downloadFile(format?: string, intent: FileDeliveryIntent = 'export', output?: ImageOutput) {
      const isSaving = intent === 'save' || intent === 'save-as'
      try {
        const make = () =>
          savedBy(async () => {
            // Read before the export, so that `isCurrent` turns false for any step made while the
            // file is being made or delivered. A file with a format or settings of its own is
            // never current.
            const { value: revision } = history.revision
            const result = await exportFile(format, { output })
            const isVectorFile = result.type === 'image/emf' || result.type === 'image/wmf'
            const { value: name } = source.name
            // The name follows the type that came out and not the one asked for; a vector file
            // keeps the name it has.
            const fileName = isVectorFile ? name : exportedName(name, result.type, !isSaving)
            const isWhole = !format && !output
            const isCurrent = () => isWhole && history.revision.value === revision
            const { isKept } = await giveAway({ blob: result, fileName, intent, isCurrent })
            // A smaller copy doesn't hold the whole picture.
            return { result, isSaved: isSaving && isKept && !output?.maxDimension }
          })
        return await (isSaving ? whileSaving(make) : make())
      } catch (error) {
        // A `DOMException` is an `Error` too, so this covers a declined question; other errors go
        // on to the caller.
        if (error instanceof Error && error.name === 'AbortError') return undefined
        throw error
      }
    },
  }
}
