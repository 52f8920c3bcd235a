/** Most families have the first two. */
const FACE_WEIGHTS = [400, 700, 900] as const

type FaceWeight = (typeof FACE_WEIGHTS)[number]

/** The face that draws text of any weight. */
export const faceWeightOf = (weight = 400): FaceWeight => (weight >= 800 ? 900 : weight >= 600 ? 700 : 400)

/** A file with some of a family's characters in one style. */
export interface OpenFontSlice {
  readonly family: string
  readonly weight: FaceWeight
  readonly style: 'normal' | 'italic'
  readonly unicodeRange: string
  readonly url: string
}

type Family = readonly [family: string, folder: string, ranges: Readonly<Record<string, string>>]

/** The files of families by their paths. Those of East Asian families have no italics. */
export const fontSlices = (
  families: readonly Family[],
  urls: Readonly<Record<string, string>>,
): readonly OpenFontSlice[] =>
  families.flatMap(([family, folder, ranges]) =>
    // The slice named last wins where two share a character, as in style sheets; the common letters come last.
    Object.entries(ranges).flatMap(([name, unicodeRange]) =>
      FACE_WEIGHTS.flatMap((weight) =>
        (['normal', 'italic'] as const).flatMap((style) => {
          const file = `${folder}-${name.replace(/[[\]]/g, '')}-${weight}-${style}.woff`
          const url = urls[`/node_modules/@fontsource/${folder}/files/${file}`]
          return url === undefined ? [] : [{ family, weight, style, unicodeRange, url }]
        }),
      ),
    ),
  )
