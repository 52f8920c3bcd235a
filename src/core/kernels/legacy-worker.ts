/*
 * Converts an older file on a worker's thread and posts back the result.
 */
import { convertLegacyFile } from './legacy-file'
import { workOffPage } from './off-page'

workOffPage(convertLegacyFile)
