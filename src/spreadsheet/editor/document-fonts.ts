import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration } from '@/text/fonts/view'
import { cellsIn } from '../session'
import type { WorkbookBinding } from './workbook-binding'

/** So many cells tell which fonts and characters a sheet begins with; others load as they come into view. */
const MOST_CELLS = 3000

/** Loads the fonts of a workbook. `onArrived` is called whenever texts may have other widths than before. */
export function useDocumentFonts(
  { sheet, snapshot, session }: WorkbookBinding,
  resolver: () => FontResolver | undefined,
  onArrived: () => void,
  onError: (error: Error) => void,
): void {
  let fonts: EditorFontSession | undefined
  let abort = new AbortController()

  function dispose() {
    abort.abort()
    fonts?.dispose()
    fonts = undefined
  }

  async function load(used: EditorFontSession) {
    const { theme } = snapshot.value.workbook
    const family = theme.minorFont || 'Aptos Narrow'
    const runs: { text: string; font: object }[] = []
    for (const { cell } of cellsIn(sheet.value.cells)) {
      if (runs.length >= MOST_CELLS) break
      runs.push({ text: String(cell.value ?? cell.cachedValue ?? ''), font: { family, ...cell.style?.font } })
    }
    try {
      await used.resolve(collectFontRequirements(runs, { defaultFamily: family }), { signal: abort.signal })
      if (used === fonts) onArrived()
    } catch (error) {
      const isOver = used !== fonts || (error instanceof Error && error.name === 'AbortError')
      if (!isOver) onError(error instanceof Error ? error : new Error(String(error)))
    }
  }

  watch(
    [session, resolver, () => sheet.value.id],
    ([opened, given], [before, givenBefore]) => {
      if (opened !== before || given !== givenBefore) {
        dispose()
        if (!opened || !given) return
        abort = new AbortController()
        fonts = new EditorFontSession({ format: 'xlsx', resolver: given, registry: new BrowserFontRegistration() })
      }
      if (fonts) void load(fonts)
    },
    { immediate: true },
  )
  document.fonts.addEventListener('loadingdone', onArrived)
  onScopeDispose(() => {
    document.fonts.removeEventListener('loadingdone', onArrived)
    dispose()
  })
}
