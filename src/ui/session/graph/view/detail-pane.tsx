/*
 * Shows one graph node in full in a side pane, with a button that opens its task or session.
 * `GraphDetailPane` picks the sections by the node's `kind` and by the details it carries, and
 * leaves out the empty ones. For a file node without diffs, `FilePreview` reads the beginning of
 * the file through the backend and shows text itself, while the bytes of a picture go on to
 * `PreviewImage`.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { X } from 'lucide-react'
import { Fragment, useEffect, useMemo } from 'react'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import { durationText } from '#ui/work/usage/prompt-cache.ts'
import { describeChange } from '#ui/session/transcript/requests/tools/diff/file-change.ts'
import { FileDiff } from '#ui/session/transcript/requests/tools/diff/file-diff.tsx'
import type { AgentGraph, AgentGraphNode } from '../model/graph.ts'
import { choosePreviewKind } from '../model/preview-kind.ts'
import { pulses } from '../model/pulse.ts'
import { AttentionAnswers } from './attention-answers.tsx'
import {
  DetailSection,
  NodeActivityLine,
  NodeFilesSection,
  PulseDot,
  TaskResourcesSection,
  TaskSessionsSection,
} from './detail-parts.tsx'
import styles from './graph.module.css'

interface DetailPaneProps {
  graph: AgentGraph
  node: AgentGraphNode
  /**
   * Only `overlay` sets the `data-overlay` attribute for the styles; with `beside` it is left out
   * altogether.
   */
  inspector: 'overlay' | 'beside'
  onSelect: (id: string) => void
  onClose: () => void
}

/**
 * `AttentionAnswers` is keyed by the node's id, so moving to another node mounts it afresh and no
 * state inside it carries over. The rows use their label as key, so labels within a node need to
 * differ.
 */
export function GraphDetailPane({ graph, node, inspector, onSelect, onClose }: DetailPaneProps) {
  const t = useTranslation()
  const { id, kind, label, sublabel, pulse, taskId, detail } = node
  // Missing `members` and `diffs` count as empty lists. A file node, or any node with diffs, must
  // have at least one path, because `paths[0]!` is used below without a check.
  const { rows, body, bodyKind, paths, durationMs, members = [], diffs = [] } = detail
  return (
    <aside aria-label={label} data-overlay={inspector === 'overlay' || undefined} className={styles.detail}>
      <header className={styles.detailHeader}>
        <PulseDot pulse={pulse} />
        <h2>{label}</h2>
        <IconButton size="xs" label={t('common.close')} onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </header>
      {sublabel && kind !== 'file' && <p className={styles.muted}>{sublabel}</p>}
      <NodeActivityLine node={node} sampledAt={graph.sampledAt} />
      {kind === 'attention' && <AttentionAnswers key={id} node={node} inFull />}
      <OpenSubject node={node} />
      {(rows.length > 0 || durationMs !== undefined) && (
        <dl className={styles.keyValue}>
          {[
            ...rows,
            ...(durationMs === undefined
              ? []
              : [{ label: t('agentGraph.detail.duration'), value: durationText(t, durationMs) }]),
          ].map(({ label: name, value }) => (
            <Fragment key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </Fragment>
          ))}
        </dl>
      )}
      {body && (
        <DetailSection title={t(kind === 'turn' ? 'agentGraph.detail.prompt' : 'agentGraph.detail.input')}>
          <pre data-kind={bodyKind} className={styles.text}>
            {body}
          </pre>
        </DetailSection>
      )}
      {kind === 'task' && (
        <>
          <TaskSessionsSection graph={graph} nodeId={id} onSelect={onSelect} />
          <TaskResourcesSection taskId={taskId} />
        </>
      )}
      {members.length > 0 && (
        <DetailSection title={t('agentGraph.detail.calls')} count={members.length}>
          <ul className={styles.rows}>
            {members.map((member) => (
              <li key={member.id} className={styles.row} title={member.sublabel ?? member.label}>
                <PulseDot pulse={member.pulse} />
                <span>{member.label}</span>
                <span className={styles.meta}>
                  {member.durationMs === undefined ? t(pulses[member.pulse].label) : durationText(t, member.durationMs)}
                </span>
              </li>
            ))}
          </ul>
        </DetailSection>
      )}
      {diffs.map(({ oldText, newText, startLine }, index) => (
        <FileDiff
          key={index}
          framed
          path={paths[0]!}
          change={describeChange({ type: 'diff', path: paths[0]!, oldText, newText })}
          {...(startLine !== undefined && { startLine })}
        />
      ))}
      {kind === 'file' && diffs.length === 0 && <FilePreview path={paths[0]!} />}
      {kind === 'file' ? (
        <Button size="sm" onClick={() => openFilePreview({ path: paths[0]! })}>
          {t('agentGraph.detail.openFile')}
        </Button>
      ) : (
        <NodeFilesSection paths={paths} onOpen={(path) => openFilePreview({ path })} />
      )}
    </aside>
  )
}

function OpenSubject({ node: { kind, taskId, sessionId } }: { node: AgentGraphNode }) {
  const t = useTranslation()
  const showTask = useShowTask()
  const router = useRouter()
  if (kind === 'file') return null
  // A node with a task opens there, and its session is added if it has one. Without a task, the
  // session goes into the dashboard's query, encoded because a character such as `&` would
  // otherwise end the value early.
  const open = () => {
    if (taskId) showTask({ taskId, ...(sessionId && { sessionId }) })
    else void router.navigate({ href: `/dashboard?session=${encodeURIComponent(sessionId)}` })
  }
  return (
    <Button size="sm" onClick={open}>
      {t(sessionId ? 'agentGraph.detail.openSession' : 'agentGraph.detail.openTask')}
    </Button>
  )
}

/**
 * 64 KiB, or 65,536 bytes, is the most that a preview asks for, so selecting a huge file doesn't
 * load all of it.
 */
const previewBytes = 64 * 1024

/** Shows the beginning of a file that an agent has read. */
function FilePreview({ path }: { path: string }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  // Keyed by path, so nodes of the same file share one cached result. A failed read isn't retried,
  // and as long as there is no data the component renders nothing.
  const { data } = useQuery({
    queryKey: ['agentGraphFile', path],
    queryFn: async () => {
      const { bytes, start, end, totalBytes } = await app.readFile(path, { start: 0, maxBytes: previewBytes })
      // Start, end and total size tell `choosePreviewKind` which part of the file these bytes are.
      // No MIME type is known at this point, so it gets null and the path as name.
      const window = { bytes, start, end, totalBytes, name: path, mimeType: null }
      return { bytes, preview: choosePreviewKind(window) }
    },
    retry: false,
  })
  // Any kind other than text or image ends up as null here. The pane's button for opening the file
  // is there in either case.
  const image = data?.preview.kind === 'image' ? data.bytes : null
  if (data?.preview.kind === 'text') {
    return (
      <pre className={styles.text}>
        {data.preview.text}
        {data.preview.truncated && '\n…'}
      </pre>
    )
  }
  return image && <PreviewImage bytes={image} type={mimeTypeOf(path)} alt={t('agentGraph.detail.image', { path })} />
}

/** Shows a picture. It needs the type, because browsers don't recognise SVG by its bytes. */
function PreviewImage({ bytes, type, alt }: { bytes: Uint8Array; type: string; alt: string }) {
  // The URL is memoised, or every render would create another one for the same bytes. Copying them
  // gives `Blob` a plain buffer, as it doesn't accept a shared one.
  const src = useMemo(() => URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type })), [bytes, type])
  // An object URL keeps its blob in memory until it is revoked. The cleanup does so when another
  // URL takes its place and when the picture goes away.
  useEffect(() => () => URL.revokeObjectURL(src), [src])
  return <img src={src} alt={alt} className={styles.image} />
}
