/*
 * Holds the Spanish texts about a branch and its remote: how many commits are still to be pushed
 * or pulled, whether the branch is published, and what each fetch, pull, push or update would do.
 * The hints explain the less usual cases, such as history rewritten on either side, where a plain
 * push would be refused.
 */
import type { TranslationOf } from '../catalog.ts'
import type { worktreeTab as english } from '../en/worktree-tab.ts'

/**
 * Rewritten history has two directions: the `pullRewritten` and `pushRewritten` hints speak of a
 * changed `{upstream}`, the `rebasedForcePush` ones of the person's own commits. The latter come
 * with and without `{target}`, because a name without a value would be shown in braces. In
 * `publishCreates` the text itself supplies the slash, so "origin" and "fix" give "Crea origin/fix
 * en el remoto". For `ahead`, 1 gives "1 commit por subir" and 3 gives "3 commits por subir".
 */
export const worktreeTab: TranslationOf<typeof english> = {
  'worktreeTab.sync.ahead': { one: '{count} commit por subir', other: '{count} commits por subir' },
  'worktreeTab.sync.behind': { one: '{count} commit por traer', other: '{count} commits por traer' },
  'worktreeTab.sync.checked': 'Comprobado {time}',
  'worktreeTab.sync.fetching': 'Haciendo fetch…',
  'worktreeTab.sync.forcePush': 'Forzar el push',
  'worktreeTab.sync.forcePushHint': 'Reemplaza {upstream} por tu rama',
  'worktreeTab.sync.loading': 'Leyendo el estado de la rama',
  'worktreeTab.sync.notLinked': 'Sin vincular con {upstream}',
  'worktreeTab.sync.notOnRemote': '{upstream} ya no está en el remoto',
  'worktreeTab.sync.notOnRemoteChoose': '{upstream} ya no está en el remoto. Elige dónde publicar esta rama.',
  'worktreeTab.sync.notPublished': 'Sin publicar',
  'worktreeTab.sync.options': 'Opciones de push y pull',
  'worktreeTab.sync.publish': 'Publicar',
  'worktreeTab.sync.publishChoose': 'Publicar en…',
  'worktreeTab.sync.publishCreates': 'Crea {remote}/{branch} en el remoto',
  'worktreeTab.sync.publishTo': 'Publicar en {remote}',
  'worktreeTab.sync.pullRewrittenHint': '{upstream} se ha reescrito. Al hacer pull, tus commits se colocan encima.',
  'worktreeTab.sync.pulling': 'Haciendo pull…',
  'worktreeTab.sync.pushBehindHint': 'Haz pull antes: {upstream} tiene commits que tú no tienes',
  'worktreeTab.sync.pushRewrittenHint': '{upstream} se ha reescrito, así que se rechazaría un push normal',
  'worktreeTab.sync.pushing': 'Haciendo push…',
  'worktreeTab.sync.rebasedForcePushHint':
    'Tus commits se han reescrito, por un rebase sobre {target} o una edición. Fuerza el push para actualizar {upstream}.',
  'worktreeTab.sync.rebasedForcePushHintNoTarget':
    'Tus commits se han reescrito. Fuerza el push para actualizar {upstream}.',
  'worktreeTab.sync.reviewConflicts': 'Revisar los conflictos',
  'worktreeTab.sync.title.fetch': 'Hacer fetch de {remote}',
  'worktreeTab.sync.title.publish': 'Publicar esta rama',
  'worktreeTab.sync.title.pull': 'Hacer pull de {upstream}',
  'worktreeTab.sync.title.push': 'Hacer push a {upstream}',
  'worktreeTab.sync.title.update': 'Poner al día con {target}',
  'worktreeTab.sync.upToDateShort': 'Al día',
  'worktreeTab.sync.update': 'Poner al día',
}
