/*
 * Hands `packDelimitedText` to `workOffPage` as soon as it loads, exporting nothing.
 */
import { workOffPage } from '@/core/kernels'
import { packDelimitedText } from './delimited-text'

workOffPage(packDelimitedText)
