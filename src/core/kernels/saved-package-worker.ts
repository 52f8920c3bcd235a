/*
 * Looks for new faults in a saved file on a worker's thread.
 */
import { workOffPage } from './off-page'
import { newFaultOf } from './saved-package-check'

workOffPage(newFaultOf)
