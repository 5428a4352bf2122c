import { useQuery } from '@tanstack/react-query'
import type { ItemPerson } from '#common/providers/rows.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import styles from './preview.module.css'

/** The picture comes through the back end, so no host learns who looks at it. Answers its address once it is there. */
function useProviderAvatar(avatarUrl = ''): string | undefined {
  const { provider } = useBackendClient()
  const { data: picture } = useQuery({
    queryKey: queryKeys.providerAvatar('', avatarUrl),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).getProviderAvatar(avatarUrl),
    enabled: avatarUrl !== '',
    staleTime: Infinity,
  })
  return picture?.dataUrl
}

/** Until there is a picture, the name's first letter stands for it. */
export function PersonAvatar({ person, className }: { person: ItemPerson; className?: string | undefined }) {
  const picture = useProviderAvatar(person.avatarUrl)
  return (
    <span aria-hidden className={mergeClassNames(styles.avatar, className)}>
      {picture ? <img src={picture} alt="" /> : person.username.slice(0, 1).toUpperCase()}
    </span>
  )
}
