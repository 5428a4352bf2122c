import { createPageValue } from '#ui/foundation/page-value.ts'

const query = createPageValue('')
let input: HTMLInputElement | null = null
let isFocusPending = false

/** What is searched for in this page's settings, and the field in which the person types it. */
export const settingsSearch = {
  subscribe: query.subscribe,
  getQuery: query.read,
  setQuery: query.set,
  clearSearch() {
    isFocusPending = false
    query.set('')
  },
  /** Answers how to forget the field again. */
  registerSearchInput(element: HTMLInputElement): () => void {
    input = element
    if (isFocusPending) element.focus()
    isFocusPending = false
    return () => {
      if (input === element) input = null
    }
  },
  /** Waits for the field when there is none yet. */
  focusSearch() {
    if (input) input.focus()
    else isFocusPending = true
  },
  searchFor(text: string) {
    query.set(text)
    settingsSearch.focusSearch()
  },
}
