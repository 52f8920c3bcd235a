/*
 * Makes saveNotebook the job of the worker that saveNotebookInWorker starts.
 */
import { workOffPage } from '@/core/kernels'
import { saveNotebook } from './save-notebook'

workOffPage(saveNotebook)
