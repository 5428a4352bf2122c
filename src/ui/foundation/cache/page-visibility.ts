/**
 * Tells whether the document is visible and calls listeners when it becomes so, until they call
 * the function that `onVisible` returned.
 */
export interface PageVisibility {
  isVisible: () => boolean
  /** Called each time the page becomes visible. */
  onVisible: (listener: () => void) => () => void
}

export const pageVisibility: PageVisibility = {
  isVisible: () => !document.hidden,
  onVisible(listener) {
    const noticeChange = () => {
      // The event also fires on hiding.
      if (!document.hidden) listener()
    }
    document.addEventListener('visibilitychange', noticeChange)
    return () => document.removeEventListener('visibilitychange', noticeChange)
  },
}
