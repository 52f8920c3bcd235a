/*
 * Lifts pictures out of spreadsheet actions for shared editing: bytes that an action carries as a
 * data URL become an upload, and the action keeps an asset id instead. It also lists the assets
 * that actions or the workbook refer to. Listing and extracting both find the picture through
 * pictureOf, so they agree on where it stands.
 */
import type { AssetUpload, SharedMedia } from '@/core/collaboration'
import { collaborationAssetId } from '@/core/kernels'
import { parseDataUrl } from '@/ooxml'
import { referencedDrawingAssets, type SpreadsheetAction, type XlsxKernelSession } from '../session'

interface PictureHolder {
  readonly data?: string
  readonly assetRef?: string
  readonly contentType?: string
}

/** What a picture stands in: the action itself when it adds one, its patch when it changes one. */
function pictureOf(action: SpreadsheetAction): PictureHolder | undefined {
  const given = action as Readonly<Record<string, unknown>>
  if (action.type === 'drawing.image.add') {
    // An add keeps its content type in its options, an update in its patch; lifting it here lets
    // callers read both alike.
    const { contentType } = (given.options ?? {}) as PictureHolder
    return { ...(given as PictureHolder), ...(contentType !== undefined && { contentType }) }
  }
  return action.type === 'drawing.update' ? (given.patch as PictureHolder | undefined) : undefined
}

/**
 * At least one character must follow the comma, so an empty data URL counts as no picture to
 * extract, and neither does one with ';asset=' in it.
 */
const isInline = (picture: PictureHolder | undefined): picture is PictureHolder & { readonly data: string } =>
  picture?.data !== undefined && /^data:[^,]*,./i.test(picture.data) && !picture.data.includes(';asset=')

function withReference(action: SpreadsheetAction, assetRef: string, contentType: string): SpreadsheetAction {
  const {
    options,
    patch,
    data: _,
    ...given
  } = action as unknown as PictureHolder & {
    readonly options?: object
    readonly patch?: PictureHolder
  }
  // The data must not stay in the copy, or the bytes would go along with the reference that
  // replaces them.
  const next: object = patch
    ? { ...given, patch: { ...patch, data: undefined, assetRef, contentType } }
    : { ...given, assetRef, options: { ...options, contentType } }
  return next as SpreadsheetAction
}

/** The pictures of a workbook, which edits of several people name by their content. */
export function sharedPictures(session: XlsxKernelSession): SharedMedia<SpreadsheetAction> {
  return {
    references: (actions) =>
      new Map(
        actions.flatMap((action) => {
          // A duplicated sheet can refer to many pictures at once, so it is searched as a small
          // workbook of its own.
          if (action.type === 'sheet.duplicate' && action.copied) {
            return [...referencedDrawingAssets({ worksheets: [action.copied.sheet] })]
          }
          const { assetRef, contentType = '' } = pictureOf(action) ?? {}
          return assetRef === undefined ? [] : [[assetRef, contentType] as const]
        }),
      ),
    hasInline: (actions) => actions.some((action) => isInline(pictureOf(action))),
    async extract(actions) {
      // Keyed by asset id: a picture added twice gives one upload but two intents.
      const uploads = new Map<string, AssetUpload>()
      const intents: SpreadsheetAction[] = []
      for (const action of actions) {
        const picture = pictureOf(action)
        if (!isInline(picture)) {
          intents.push(action)
          continue
        }
        const { mediaType, bytes } = parseDataUrl(picture.data)!
        const assetId = await collaborationAssetId(bytes)
        uploads.set(assetId, { assetId, mediaType, bytes, fileName: 'image' })
        intents.push(withReference(action, assetId, mediaType))
      }
      return { intents, uploads: [...uploads.values()] }
    },
    inDocument: () => referencedDrawingAssets(session.getSnapshot().workbook),
    hold: (assetId, mediaType, bytes) => session.holdAsset(assetId, mediaType, bytes),
    held: (assetId) => session.heldAsset(assetId),
  }
}
