import type { RowProps } from '#ui/session/transcript/rows/entry-row.tsx'
import { PermissionCard } from './permission-card.tsx'

/** A request that no row of a tool call shows. */
export const PermissionRequestRow = ({ entry }: RowProps<'permission_request'>) => <PermissionCard request={entry} />
