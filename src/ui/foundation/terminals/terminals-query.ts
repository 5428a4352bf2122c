import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'
import { mergeTerminals } from './merge-terminals.ts'

/** Every open terminal, with what its program says of itself. Events keep it true. */
export const terminalsQuery = ({ terminal }: Pick<BackendClient, 'terminal'>) =>
  queryOptions({
    queryKey: queryKeys.terminals(),
    queryFn: () => terminal.list(),
    structuralSharing: mergeTerminals,
  })
