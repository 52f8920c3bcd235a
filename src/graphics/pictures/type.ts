const MARKS = {
  'image/png': ['\x89PNG\r\n\x1A\n'],
  'image/jpeg': ['\xFF\xD8\xFF'],
  'image/gif': ['GIF87a', 'GIF89a'],
  'image/webp': ['RIFF'],
  'image/bmp': ['BM'],
  'image/tiff': ['II*\0', 'MM\0*'],
} as const

export type PictureType = keyof typeof MARKS

const HEIC_BRANDS = /^.{4}ftyp(?:hei[cxms]|hev[cx]|m[is]f1)/s
/** Photos of phones, which few programs show. */
export const isHeic = (bytes: Uint8Array): boolean => HEIC_BRANDS.test(String.fromCharCode(...bytes.subarray(0, 12)))

/** What a picture of pixels is, by its first bytes. */
export function pictureTypeOf(bytes: Uint8Array): PictureType | undefined {
  const start = String.fromCharCode(...bytes.subarray(0, 12))
  const type = (Object.keys(MARKS) as PictureType[]).find((key) => MARKS[key].some((mark) => start.startsWith(mark)))
  return type === 'image/webp' && !start.endsWith('WEBP') ? undefined : type
}
