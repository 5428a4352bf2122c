/*
 * Draws an issue or a pull request as a palette row, with an icon for its kind. Choosing it closes
 * the palette first and then shows the item through the router.
 */
import { useRouter } from '@tanstack/react-router'
import { CircleDot, GitPullRequest } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { showTodoItem } from '#ui/dashboard/page/show-todos.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'
import { PaletteRow } from './row.tsx'

interface TodoRowProps {
  value: string
  /**
   * The detail is made of the item's repo and the ref. An empty one is dropped before they are
   * joined, so no stray space is left.
   */
  entry: TodoEntry
  indices?: readonly number[]
  onClose: () => void
}

/**
 * Looked up by the item's kind, so a new kind needs an entry here.
 */
const icons = {
  pr: <GitPullRequest aria-hidden className={iconClass()} />,
  issue: <CircleDot aria-hidden className={iconClass()} />,
}

/** An issue or a pull request. */
export function TodoRow({ value, entry: { title, ref, item }, indices = [], onClose }: TodoRowProps) {
  const router = useRouter()
  return (
    <PaletteRow
      value={value}
      icon={icons[item.kind]}
      title={title}
      indices={indices}
      detail={[item.repo, ref].filter(Boolean).join(' ')}
      onChoose={() => {
        onClose()
        showTodoItem(router, item)
      }}
    />
  )
}
