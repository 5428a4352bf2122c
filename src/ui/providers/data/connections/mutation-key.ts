import { useIsMutating } from '@tanstack/react-query'

/** The key of all refreshes and changes of connections: while one runs, controls that start another rest. */
export const providerMutationKey = ['providerRefresh']

export const useIsProviderChanging = (): boolean => useIsMutating({ mutationKey: providerMutationKey }) > 0
