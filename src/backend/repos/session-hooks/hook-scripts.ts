// The hook scripts outlive the back end that wrote them, so they use nothing but `sh` and git.

/** The hooks folder of agents replaces the person's own, so a hook that is missing here would silently stop running. */
export const gitHookNames = [
  'applypatch-msg',
  'pre-applypatch',
  'post-applypatch',
  'pre-commit',
  'pre-merge-commit',
  'prepare-commit-msg',
  'commit-msg',
  'post-commit',
  'pre-rebase',
  'post-checkout',
  'post-merge',
  'pre-push',
  'pre-receive',
  'update',
  'proc-receive',
  'post-receive',
  'post-update',
  'reference-transaction',
  'push-to-checkout',
  'pre-auto-gc',
  'post-rewrite',
  'sendemail-validate',
  'fsmonitor-watchman',
  'p4-changelist',
  'p4-prepare-changelist',
  'p4-post-changelist',
  'p4-pre-submit',
  'post-index-change',
] as const

/**
 * Git runs them for each ref and index that it writes. A script that only finds out that the person has no such hook would
 * make a fetch of two thousand branches take a minute.
 */
export const frequentHookNames: readonly string[] = ['reference-transaction', 'post-index-change']

/** Gets the arguments of `post-checkout`. `breadcrumbs.ts` reads what it writes. It never fails a checkout. */
export const breadcrumbScript = `#!/bin/sh
# Tells Orvane which session checked a worktree out.
[ "$3" = 1 ] && [ -n "$ORVANE_SESSION_ID" ] && [ -n "$ORVANE_BREADCRUMB_DIR" ] || exit 0
{
  top=$(git rev-parse --show-toplevel) &&
    name=$(printf '%s' "$top" | git hash-object --stdin) &&
    mkdir -p "$ORVANE_BREADCRUMB_DIR" &&
    printf '%s\\n%s' "$ORVANE_SESSION_ID" "$top" >"$ORVANE_BREADCRUMB_DIR/.$name.$$" &&
    mv -f "$ORVANE_BREADCRUMB_DIR/.$name.$$" "$ORVANE_BREADCRUMB_DIR/$name"
} 2>/dev/null
exit 0
`

/** Runs the person's own hook of that name, after the line `first`. */
export function hookWrapperScript(name: string, first = ''): string {
  return `#!/bin/sh
# Written by Orvane for its agents. Runs the repository's own ${name} hook.
${first}
hooks=$ORVANE_ORIGINAL_HOOKS_PATH
[ -n "$hooks" ] || hooks=$(GIT_CONFIG_COUNT= git rev-parse --git-path hooks 2>/dev/null)
[ -n "$hooks" ] || exit 0
case $hooks in
  /* | [A-Za-z]:[/\\\\]*) ;;
  *) top=$(git rev-parse --show-toplevel 2>/dev/null) && [ -n "$top" ] && hooks=$top/$hooks ;;
esac
# Git tries several hooks for each commit, and mostly there is none. Each further process would slow it down, most on Windows.
[ -f "$hooks/${name}" ] && [ -x "$hooks/${name}" ] || exit 0
self=$(CDPATH= cd -- "$(dirname -- "$0")" 2>/dev/null && pwd -P)
hooks=$(CDPATH= cd -- "$hooks" 2>/dev/null && pwd -P) || exit 0
[ "$hooks" != "$self" ] || exit 0
# Tools in the hook are to see the person's own core.hooksPath.
case $GIT_CONFIG_COUNT in
  '' | 0* | *[!0-9]*) ;;
  *)
    last=$((GIT_CONFIG_COUNT - 1))
    eval "key=\\$GIT_CONFIG_KEY_$last"
    if [ "$key" = core.hooksPath ]; then
      unset "GIT_CONFIG_KEY_$last" "GIT_CONFIG_VALUE_$last"
      if [ "$last" = 0 ]; then unset GIT_CONFIG_COUNT; else GIT_CONFIG_COUNT=$last; fi
    fi
    ;;
esac
exec "$hooks/${name}" "$@"
`
}
