import {
  BookOpen,
  Bug,
  Clock,
  Code,
  Coffee,
  Columns3,
  Flag,
  FlaskConical,
  Folder,
  Globe,
  Heart,
  Inbox,
  List,
  ListTodo,
  Palette,
  Rocket,
  Server,
  ShieldCheck,
  Star,
  Tag,
  Users,
  Waypoints,
  Wrench,
  Zap,
} from 'lucide-react'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { DashboardLayout } from '../page/dashboard-search.ts'
import { readDashboardTabState } from './tab-state.ts'

export const layoutIcons: Record<DashboardLayout, IconComponent> = { rows: List, columns: Columns3, graph: Waypoints }

/** What a person can give a tab. */
export const viewIcons = {
  inbox: Inbox,
  star: Star,
  flag: Flag,
  bug: Bug,
  rocket: Rocket,
  wrench: Wrench,
  book: BookOpen,
  flask: FlaskConical,
  server: Server,
  globe: Globe,
  shield: ShieldCheck,
  palette: Palette,
  bolt: Zap,
  heart: Heart,
  clock: Clock,
  people: Users,
  tag: Tag,
  folder: Folder,
  code: Code,
  cup: Coffee,
} satisfies Record<string, IconComponent>
export type ViewIcon = keyof typeof viewIcons

/**
 * Asks for own keys only, so a stored word such as 'toString', which every object inherits, isn't
 * taken for an icon.
 */
export const readViewIcon = (icon: unknown): ViewIcon | undefined =>
  typeof icon === 'string' && Object.hasOwn(viewIcons, icon) ? (icon as ViewIcon) : undefined

/**
 * A state that names no usable view counts as rows.
 */
export const layoutOfTab = ({ type, state }: Pick<DashboardView, 'type' | 'state'>): DashboardLayout =>
  readDashboardTabState(type, state).view ?? 'rows'

/**
 * Also has the names that follow from a tab and can't be chosen.
 */
export const tabIcons = { ...viewIcons, ...layoutIcons, todo: ListTodo }

/** The name of a tab's icon: its own, or that of how it shows what it holds. */
export const iconNameOfTab = (tab: Pick<DashboardView, 'type' | 'state' | 'icon'>): keyof typeof tabIcons =>
  readViewIcon(tab.icon) ?? (tab.type === 'todo' ? 'todo' : layoutOfTab(tab))
