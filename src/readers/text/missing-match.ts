import { findNext, findPrevious, getSearchQuery, type SearchQuery, setSearchQuery } from '@codemirror/search'
import type { EditorState } from '@codemirror/state'
import { EditorView, ViewPlugin } from '@codemirror/view'
import { workInSlices } from '@/core/artifacts'

/** Texts up to this length are searched before anybody notices, in UTF-16 units. */
const longestAtOnce = 1_000_000
const stretchLength = 20_000
/** Few texts that are looked for are longer. */
const longestMatch = 1000

/** What the search panel is asked for, by its button or Enter. */
function askedFor(event: Event): string | undefined {
  const { name, type } = event.target as HTMLInputElement
  if (!(event.target as Element).closest('.cm-search')) return undefined
  if (!(event instanceof KeyboardEvent)) return type === 'button' && name !== 'close' ? name : undefined
  if (event.key !== 'Enter' || type !== 'text') return undefined
  if (name === 'replace') return name
  return event.shiftKey ? 'prev' : 'next'
}

/**
 * Goes through a long text stretch by stretch, so that the page lives on. Answers the place from which the next match is
 * near, null without one, and nothing once somebody works on meanwhile.
 */
async function placeBefore(view: EditorView, query: SearchQuery, isBackwards: boolean) {
  const { state } = view
  const { doc } = state
  const { length } = doc
  /** A place farther on; for expressions, which see where lines begin and end, past the line that is there. */
  const placeAfter = (from: number, letters: number) => {
    const place = isBackwards ? Math.max(0, from - letters) : Math.min(length, from + letters)
    if (!query.regexp) return place
    const line = doc.lineAt(place)
    return isBackwards ? Math.max(0, line.from - 1) : Math.min(length, line.to + 1)
  }
  /** What a stretch must hold, and what it holds: asked of it as a whole, long before its letters are compared. */
  const inOneCase = (text: string) => {
    const plain = text.normalize('NFKD')
    return query.caseSensitive ? plain : plain.toLowerCase()
  }
  const words = !query.regexp && /^[ -[\]-~]+$/.test(query.search) ? inOneCase(query.search) : ''
  const mayMatch = (from: number, to: number) => inOneCase(doc.sliceString(from, to)).includes(words)
  let at = state.selection.main[isBackwards ? 'from' : 'to']
  let left = length
  let isFound = false
  await workInSlices(() => {
    if (view.state !== state) return false
    const end = placeAfter(at, stretchLength)
    const farther = placeAfter(end, longestMatch)
    const [from, to] = [Math.min(at, farther), Math.max(at, farther)]
    isFound = (!words || mayMatch(from, to)) && !query.getCursor(state, from, to).next().done
    if (isFound) return false
    left -= Math.abs(end - at)
    at = isBackwards ? end || length : end % length
    return left > 0
  })
  if (view.state === state) return isFound ? at : null
  return undefined
}

const nothingFound = (state: EditorState, { valid }: SearchQuery) =>
  state.phrase(valid ? 'No results' : 'Invalid find expression')

/** The code editor selects a thousand matches, or none. */
function hasTooMany(state: EditorState, query: SearchQuery): boolean {
  const matches = query.getCursor(state)
  for (let count = 0; count <= 1000; count++) if (matches.next().done) return false
  return true
}

/** Tells who searches for what isn't there, and how many matches were replaced: the code editor itself shows neither. */
export const saysWhatIsMissing = ViewPlugin.define((view) => {
  const status = document.createElement('span')
  status.className = 'vornix-text-missing'
  status.role = 'status'
  /** In which state a long text is being searched. */
  let searched: unknown
  /** What the panel was asked in. */
  let before: EditorState | undefined

  const searchLongText = async (event: Event) => {
    const asked = askedFor(event)
    if (!asked || asked === 'select') return
    // Fast writers still hold the last letter, which the panel otherwise takes in once it is let go.
    event.target!.dispatchEvent(new Event('change'))
    const { state } = view
    before = state
    if (asked.startsWith('replace')) return
    const query = getSearchQuery(state)
    if (state.doc.length <= longestAtOnce || !query.valid) return
    event.preventDefault()
    event.stopPropagation()
    if (searched === state) return
    searched = state
    status.textContent = state.phrase('Searching…')
    view.dom.querySelector('.cm-search')!.append(status)
    const place = await placeBefore(view, query, asked === 'prev')
    if (searched === state) searched = undefined
    else return
    status.textContent = place === null ? state.phrase('No results') : ''
    if (typeof place !== 'number') return
    view.dispatch({ selection: { anchor: place } })
    void (asked === 'prev' ? findPrevious : findNext)(view)
  }
  const tell = (event: Event) => {
    const asked = askedFor(event)
    if (!asked) return
    const { state } = view
    const query = getSearchQuery(state)
    const isThere = (from: number, to: number) => query.valid && !query.getCursor(state, from, to).next().done
    const { from, to } = state.selection.main
    view.dom.querySelector('.cm-search')!.append(status)
    if (asked.startsWith('replace')) {
      if (state === before && query.search !== '') status.textContent = nothingFound(state, query)
      return
    }
    if (asked === 'select' && query.valid && hasTooMany(state, query))
      status.textContent = state.phrase('Too many to select')
    else status.textContent = query.search === '' || isThere(from, to) ? '' : nothingFound(state, query)
  }
  const gone = new AbortController()
  for (const type of ['keydown', 'click']) {
    view.dom.addEventListener(type, (event) => void searchLongText(event), { capture: true, signal: gone.signal })
    view.dom.addEventListener(type, tell, { signal: gone.signal })
  }
  return {
    update({ docChanged, transactions }) {
      const isOther = transactions.some(({ effects }) => effects.some((effect) => effect.is(setSearchQuery)))
      if (isOther || docChanged) status.textContent = ''
      const replacing = transactions.find((each) => each.isUserEvent('input.replace.all'))
      const spoken = replacing?.effects.find((effect) => effect.is(EditorView.announce))
      if (spoken) status.textContent = (spoken.value as string).replace(/\.$/, '')
    },
    destroy: () => gone.abort(),
  }
})
