import { getSearchQuery, setSearchQuery } from '@codemirror/search'
import { ViewPlugin } from '@codemirror/view'

/** The buttons of the search panel that look for a match. */
const isSearching = /^(?:next|prev|select)$/

/** Whoever searches for what isn't there is told so: the code editor itself then does nothing. */
export const saysWhatIsMissing = ViewPlugin.define((view) => {
  const status = document.createElement('span')
  status.className = 'vornix-text-missing'
  status.role = 'status'
  const tell = (event: Event) => {
    const { name } = event.target as HTMLInputElement
    const panel = (event.target as HTMLElement).closest('.cm-search')
    if (
      !panel ||
      !(event instanceof KeyboardEvent ? event.key === 'Enter' && name === 'search' : isSearching.test(name))
    )
      return
    const { state } = view
    const query = getSearchQuery(state)
    const { from, to } = state.selection.main
    const isMissing = query.search !== '' && (!query.valid || query.getCursor(state, from, to).next().done === true)
    panel.append(status)
    status.textContent = isMissing ? state.phrase('No results') : ''
  }
  view.dom.addEventListener('keydown', tell)
  view.dom.addEventListener('click', tell)
  return {
    update({ transactions }) {
      const isOther = transactions.some(({ effects }) => effects.some((effect) => effect.is(setSearchQuery)))
      if (isOther) status.textContent = ''
    },
    destroy() {
      view.dom.removeEventListener('keydown', tell)
      view.dom.removeEventListener('click', tell)
    },
  }
})
