/*
 * Checks which events make `watchRepoConnections` call its callback, using the emitter of a test
 * backend.
 */
import { expect, test, vi } from 'vitest'
import { watchRepoConnections } from './repo-connections.ts'
import { openTestBackend } from '../testing/test-backend.ts'

test('only changes that can move a remote to another connection drop the cached connections', () => {
  const { events } = openTestBackend().root
  const invalidate = vi.fn<(...args: unknown[]) => void>()
  const stop = watchRepoConnections(events, invalidate)
  events.emit('git-changed', { repoPath: '/r', scopes: ['working-tree'] })
  events.emit('catalog-changed', { projects: [] })
  expect(invalidate).not.toHaveBeenCalled()
  // The scope 'config' is what counts here, not 'refs'. With the catalog change that carries
  // `repos` and the change of the account, that makes three calls.
  events.emit('git-changed', { repoPath: '/r', scopes: ['refs', 'config'] })
  events.emit('catalog-changed', { repos: [] })
  events.emit('auth-changed', { authenticated: true, credentialRejected: false, serviceConfigured: true })
  expect(invalidate).toHaveBeenCalledTimes(3)
  // The same event counted before, so an unchanged total of three shows that its handler is gone.
  stop()
  events.emit('auth-changed', { authenticated: true, credentialRejected: false, serviceConfigured: true })
  expect(invalidate).toHaveBeenCalledTimes(3)
})
