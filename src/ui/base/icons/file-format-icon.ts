/*
 * Maps the many ways to write a file format to one icon name, through a normalised key and a fixed
 * table.
 */
import type { IconName } from './icon-name'

/**
 * Keys must be lower case and without a leading point, or no look-up reaches them.
 */
const names: Readonly<Record<string, IconName>> = {
  csv: 'file-csv',
  'text/csv': 'file-csv',
  tsv: 'file-csv',
  'text/tab-separated-values': 'file-csv',
  xlsx: 'file-excel',
  excel: 'file-excel',
  html: 'file-html',
  image: 'file-image',
  'page-image': 'file-image',
  png: 'file-png',
  'image/png': 'file-png',
  jpeg: 'file-jpeg',
  jpg: 'file-jpeg',
  'image/jpeg': 'file-jpeg',
  webp: 'file-webp',
  'image/webp': 'file-webp',
  svg: 'file-svg',
  'image/svg+xml': 'file-svg',
  gif: 'file-gif',
  'image/gif': 'file-gif',
  markdown: 'file-markdown',
  md: 'file-markdown',
  pdf: 'file-pdf',
  pptx: 'file-powerpoint',
  powerpoint: 'file-powerpoint',
  text: 'file-text',
  txt: 'file-text',
  docx: 'file-word',
  word: 'file-word',
  vsdx: 'file-visio',
  visio: 'file-visio',
}

/** The icon of a file format, given its name, extension (with or without its point) or MIME type. */
export function fileFormatIconName(format: string): IconName {
  // ` .PNG ` becomes `png`; trimming comes first so that the point is at the start.
  const key = format.trim().toLowerCase().replace(/^\./, '')
  // `hasOwn` keeps words such as `constructor` from matching inherited members.
  return Object.hasOwn(names, key) ? names[key]! : 'export-file'
}
