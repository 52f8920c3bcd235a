/*
 * Joins the character ranges of five more families with the addresses of their files, upright and
 * italic.
 */
import archivoNarrow from '@fontsource/archivo-narrow/unicode.json'
import comicNeue from '@fontsource/comic-neue/unicode.json'
import ebGaramond from '@fontsource/eb-garamond/unicode.json'
import montserrat from '@fontsource/montserrat/unicode.json'
import sourceSans from '@fontsource/source-sans-3/unicode.json'
import { fontSlices } from './font-slices'

/**
 * Loading eagerly costs little, since `?url` puts only addresses into the module. A weight or
 * style that a package lacks has no key here, and `fontSlices` skips it.
 */
const urls = import.meta.glob<string>(
  '/node_modules/@fontsource/{archivo-narrow,comic-neue,eb-garamond,montserrat,source-sans-3}/files/*-{400,700}-{normal,italic}.woff',
  { eager: true, query: '?url&no-inline', import: 'default' },
)

export const openFontSlices = fontSlices(
  [
    ['Archivo Narrow', 'archivo-narrow', archivoNarrow],
    ['Comic Neue', 'comic-neue', comicNeue],
    ['EB Garamond', 'eb-garamond', ebGaramond],
    ['Montserrat', 'montserrat', montserrat],
    // Its name before the third edition, which documents know.
    ['Source Sans Pro', 'source-sans-3', sourceSans],
  ],
  urls,
)
