import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/**
 * Calls `invalidate` whenever it may have changed to which connections the repositories' remotes belong. Answers a
 * function that ends this.
 */
export function watchRepoConnections(events: BackendEventEmitter, invalidate: () => void): () => void {
  const onGit = ({ scopes }: { scopes: readonly string[] }) => {
    if (scopes.includes('config') || scopes.includes('all')) invalidate()
  }
  const onCatalog = ({ repos }: { repos?: readonly unknown[] }) => {
    if (repos) invalidate()
  }
  const always = () => invalidate()
  events.on('git-changed', onGit).on('catalog-changed', onCatalog)
  events.on('providers-changed', always).on('provider-visibility-changed', always).on('auth-changed', always)
  return () => {
    events.off('git-changed', onGit).off('catalog-changed', onCatalog)
    events.off('providers-changed', always).off('provider-visibility-changed', always).off('auth-changed', always)
  }
}
