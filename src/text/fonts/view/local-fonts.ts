import { createLocalFontResolver, type FontResolver, loadPdfFonts } from '@/text/fonts'

interface LocalFontData {
  readonly family: string
  readonly postscriptName: string
  readonly style: string
  blob(): Promise<Blob>
}

type LocalFontAccess = { queryLocalFonts?: () => Promise<readonly LocalFontData[]> }

/** Whether the web view can list the fonts installed on the device. */
export function localFontAccessAvailable(): boolean {
  return typeof (globalThis as LocalFontAccess).queryLocalFonts === 'function'
}

/** Lists the installed fonts; the browser may ask the user first, and a refusal rejects. */
export async function loadLocalFontResolver(): Promise<{ readonly resolver: FontResolver }> {
  const faces = (await (globalThis as LocalFontAccess).queryLocalFonts?.()) ?? []
  return {
    resolver: createLocalFontResolver(
      faces.map((face) => ({
        family: face.family,
        postscriptName: face.postscriptName,
        style: face.style,
        bytes: async () => new Uint8Array(await (await face.blob()).arrayBuffer()),
      })),
    ),
  }
}

let installed: Promise<FontResolver | undefined> | undefined

/** The device's fonts, once the web view may list them. Nobody is asked for it in the middle of an export. */
async function installedFonts(): Promise<FontResolver | undefined> {
  if (installed) return installed
  if (!localFontAccessAvailable()) return undefined
  const access = await navigator.permissions.query({ name: 'local-fonts' as PermissionName }).catch(() => undefined)
  if (access?.state !== 'granted') return undefined
  installed ??= loadLocalFontResolver().then(
    ({ resolver }) => resolver,
    () => undefined,
  )
  return installed
}

/** Brings exported files the fonts of the device with which the page has drawn, as far as these let themselves be embedded. */
export function createDeviceFontResolver(): FontResolver {
  return {
    async resolve(request) {
      const missing = { requestedFamily: request.family, missing: true }
      const fonts = request.purpose === 'export' ? await installedFonts() : undefined
      const answer = await fonts?.resolve(request)
      if (!answer || answer.missing || !(answer.source instanceof Uint8Array)) return answer ?? missing
      if (answer.embeddingAllowed === false) return { ...missing, message: answer.message }
      const { selectCollectionFace } = await loadPdfFonts()
      // One that can't be taken out of its collection fails here, so that another font takes its place.
      return { ...answer, source: selectCollectionFace(answer.source, answer.postScriptName) }
    },
  }
}
