import type { RowProps } from '#ui/session/transcript/rows/entry-row.tsx'
import { PermissionCard } from './permission-card.tsx'

/** The row of a request that no tool call's row shows. */
export const PermissionRequestRow = ({ entry }: RowProps<'permission_request'>) => <PermissionCard request={entry} />
