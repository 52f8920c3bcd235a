/*
 * Offers the phone's picture editor as a format contribution. One manifest, built from the table
 * of file endings, serves both the plugin and the adapter around what MobileImage exposes, so the
 * two announce the same kinds and abilities.
 */
import { createSurfaceAdapter, type FormatContribution } from '@/core/artifacts'
import { createImageArtifactPlugin, IMAGE_FORMAT_MANIFEST } from '../artifact-plugin'
import MobileImage from './MobileImage.vue'

/** Phones show every kind of picture without turning it into another one first. */
const types: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
  dib: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  heic: 'image/heic',
  heif: 'image/heif',
  hif: 'image/heif',
  emf: 'image/emf',
  wmf: 'image/wmf',
}

/**
 * The table's lists win over those of the shared manifest. The Set drops repeats, such as
 * image/bmp for both bmp and dib.
 */
const manifest = {
  ...IMAGE_FORMAT_MANIFEST,
  extensions: Object.keys(types),
  mimeTypes: [...new Set(Object.values(types))],
  capabilities: { edit: true, 'undo-redo': true },
}

/**
 * The manifest follows the spread, so it replaces the one that the shared plugin brings.
 */
export const MOBILE_IMAGE_CONTRIBUTION: FormatContribution = {
  plugin: { ...createImageArtifactPlugin(), manifest },
  createBinding: ({ source, fileName, readonly, ribbonMode }) => ({
    component: MobileImage,
    props: { source, fileName, readonly, ribbonMode },
  }),
  adaptExposed: (exposed, context) => createSurfaceAdapter(manifest, exposed, context, 'image'),
}
