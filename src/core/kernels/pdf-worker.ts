/*
 * Changes or makes a PDF on a worker's thread.
 */
import { workOffPage } from './off-page'
import { writeChangedPdf } from './pdf-file'

workOffPage(writeChangedPdf)
