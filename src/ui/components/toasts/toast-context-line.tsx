/*
 * Says which task and branch a toast belongs to, as one string or as a line with icons. Both leave
 * out missing parts, and their separators with them.
 */
import { GitBranch, ListTodo } from 'lucide-react'
import type { ToastContext } from './toast-options.ts'
import styles from './toasts.module.css'

/**
 * `app` and `main` give `app · main`; a branch alone gives just `main`.
 */
const getBranchLabel = ({ repo, branch }: ToastContext) => [repo, branch].filter(Boolean).join(' · ')

export const formatContext = (context: ToastContext): string =>
  [context.task, getBranchLabel(context)].filter(Boolean).join(' · ')

export function ToastContextLine({ context }: { context: ToastContext }) {
  const branch = getBranchLabel(context)
  // Avoids an empty paragraph.
  if (!context.task && !branch) return null
  return (
    <p className={styles.context}>
      {context.task && (
        <span>
          <ListTodo aria-hidden />
          <span>{context.task}</span>
        </span>
      )}
      {branch && (
        <span>
          <GitBranch aria-hidden />
          <span>{branch}</span>
        </span>
      )}
    </p>
  )
}
