import { computed, type ComputedRef } from 'vue'
import { inspectOfficePackageMacros, type OfficeMacroInspection } from '@/ooxml'
import type { DrawingBinding } from './drawing-binding'

/** The macros of the opened file, to be read. They are kept when the drawing is saved, and never run. */
export const useDrawingMacros = ({ document }: DrawingBinding): ComputedRef<OfficeMacroInspection | undefined> =>
  computed(() => {
    const { value: opened } = document
    const hasMacros = opened?.snapshot.partPaths.some((path) => /vbaProject/i.test(path))
    return opened && hasMacros ? inspectOfficePackageMacros(opened.getSourceBytes()) : undefined
  })
