import { CircleDot, GitPullRequest } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'
import { PaletteRow } from './row.tsx'

interface TodoRowProps {
  value: string
  entry: TodoEntry
  indices?: readonly number[]
  onClose: () => void
}

/** An issue or a pull request. */
export function TodoRow({ value, entry: { title, ref, url, item }, indices = [], onClose }: TodoRowProps) {
  const Icon = item.kind === 'pr' ? GitPullRequest : CircleDot
  return (
    <PaletteRow
      value={value}
      icon={<Icon aria-hidden className={iconClass()} />}
      title={title}
      indices={indices}
      detail={[item.repo, ref].filter(Boolean).join(' ')}
      onChoose={() => {
        onClose()
        if (url) openExternalAddress(url)
      }}
    />
  )
}
