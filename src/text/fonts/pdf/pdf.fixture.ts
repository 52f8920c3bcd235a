/*
 * Gives tests real fonts and a resolver that needs no system: `openFont` joins the WOFF slices of
 * an installed package into one sfnt, which can serve as a `source` in the answers of
 * `resolverOf`.
 */
import { readFileSync } from 'node:fs'
import type { FontResolution, FontResolver } from '../resolution'
import { mergeFontSlices } from '../slices'
import { woffToSfnt } from '../woff'

/** A whole open font from the packages that the application ships. */
export function openFont(family: string, subsets: readonly string[], style = '400-normal'): Uint8Array {
  const folder = new URL(`../../../../node_modules/@fontsource/${family}/files/`, import.meta.url)
  return mergeFontSlices(
    subsets.map((subset) => woffToSfnt(readFileSync(new URL(`${family}-${subset}-${style}.woff`, folder)))),
  )
}

/** Answers by family name. */
export function resolverOf(answers: Readonly<Record<string, Partial<FontResolution>>>): FontResolver {
  // A family without an answer counts as missing; an answer is spread last, so it may replace
  // `requestedFamily`.
  return {
    resolve: async ({ family }) => ({ requestedFamily: family, ...(answers[family] ?? { missing: true }) }),
  }
}
