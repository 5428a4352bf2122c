import {
  Brain,
  ClipboardList,
  FileText,
  FolderInput,
  Globe,
  PenLine,
  Search,
  SquareTerminal,
  Trash2,
  Wrench,
} from 'lucide-react'
import type { ToolKind } from '#common/session/acp.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'

const icons: Record<ToolKind, IconComponent> = {
  read: FileText,
  edit: PenLine,
  delete: Trash2,
  move: FolderInput,
  search: Search,
  execute: SquareTerminal,
  think: Brain,
  fetch: Globe,
  switch_mode: ClipboardList,
  other: Wrench,
}

/** The icon for a kind of tool. Agents also send kinds that the protocol doesn't define. */
export function ToolIcon({ kind, className }: { kind: ToolKind | undefined; className?: string | undefined }) {
  const Icon = icons[kind ?? 'other'] ?? Wrench
  return <Icon aria-hidden className={iconClass(undefined, className)} />
}
