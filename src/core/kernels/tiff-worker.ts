/*
 * Decodes a TIFF page on a worker's thread.
 */
import { workOffPage } from './off-page'
import { readTiffPage } from './tiff-file'

workOffPage(readTiffPage)
