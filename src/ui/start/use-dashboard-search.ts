import { useSearch } from '@tanstack/react-router'
import readDashboardSearch from './dashboard.search.ts'

/** Empty while another page is shown, and the dashboard only kept. */
export const useDashboardSearch = () => readDashboardSearch(useSearch({ from: '/dashboard', shouldThrow: false }) ?? {})
