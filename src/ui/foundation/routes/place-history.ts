import { windowKindOfHash } from './window-kind.ts'

/** The places of a window between which its history may step back. */
export type Place = 'task' | 'dashboard' | 'settings'

export interface PlaceHistory {
  previousPlace: Place | undefined
  currentPlace: Place | undefined
  previousIndex: number | undefined
  currentIndex: number | undefined
  previousPath: string
  currentPath: string
  /** With its `?`, or empty. */
  previousSearch: string
  currentSearch: string
}

export const emptyPlaceHistory: PlaceHistory = {
  previousPlace: undefined,
  currentPlace: undefined,
  previousIndex: undefined,
  currentIndex: undefined,
  previousPath: '',
  currentPath: '',
  previousSearch: '',
  currentSearch: '',
}

function placeOf(path: string): Place | undefined {
  const kind = windowKindOfHash(path)
  if (kind === 'task-detail') return 'task'
  return kind === 'dashboard' || kind === 'settings' ? kind : undefined
}

export function nextPlaceHistory(history: PlaceHistory, href: string, index?: number): PlaceHistory {
  const [path = '', ...rest] = href.replace(/^#/, '').split('?')
  const place = placeOf(path)
  const isReplaced = index !== undefined && index === history.currentIndex && place === history.currentPlace
  return {
    ...history,
    ...(!isReplaced && {
      previousPlace: history.currentPlace,
      previousIndex: history.currentIndex,
      previousPath: history.currentPath,
      previousSearch: history.currentSearch,
    }),
    currentPlace: place,
    currentIndex: index,
    currentPath: path,
    currentSearch: rest.length > 0 ? `?${rest.join('?')}` : '',
  }
}

interface PlaceTarget {
  history: PlaceHistory
  path: string
  search: string
  exactSearch: boolean
  hasState: boolean
}

/** Going to where one has just come from steps back, so that the history doesn't pile up. */
export function decidePlaceNavigation(
  place: Place,
  target: PlaceTarget,
): { mode: 'push' } | { mode: 'back'; delta: -1 } {
  const { history, path, search, exactSearch, hasState } = target
  const [isSamePath, isSameSearch] = [path === history.previousPath, search === history.previousSearch]
  const fits = {
    task: isSamePath && (search === '' || isSameSearch),
    settings: history.currentPlace !== 'settings' && (search === '' || (isSamePath && isSameSearch)),
    dashboard: !exactSearch || isSameSearch,
  }
  // After a step back or a replacement, the previous place is not the entry behind this one.
  const liesBehind = history.previousIndex !== undefined && history.currentIndex === history.previousIndex + 1
  return place === history.previousPlace && !hasState && fits[place] && liesBehind
    ? { mode: 'back', delta: -1 }
    : { mode: 'push' }
}
