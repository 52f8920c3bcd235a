import { createLocalFontResolver, type FontResolver } from '@/text/fonts'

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
