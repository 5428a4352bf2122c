import { useLocation, useNavigate, useSearch } from '@tanstack/react-router'

type Show<Search> = (search: Search, options?: { hash?: string; replace?: boolean; state?: object }) => void

/** What a page's address names besides a section, such as what is edited, and how to show something else of the page. */
export function usePageSearch<Search extends object>(): [search: Search, show: Show<Search>] {
  const search: object = useSearch({ strict: false })
  const to = useLocation({ select: ({ pathname }) => pathname })
  const navigate = useNavigate()
  return [search as Search, (next, options) => void navigate({ to, search: next, ...options } as never)]
}
