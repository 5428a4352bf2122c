import { useMutation } from '@tanstack/react-query'
import { useNavigate } from '@tanstack/react-router'
import { useState } from 'react'
import { customAgentAdapterId, customAgentsKey, readCustomAgents } from '#common/agents/custom-agents.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

export function NewSessionPage() {
  const { agent } = useBackendClient()
  const navigate = useNavigate()
  const { value } = useAppSetting(customAgentsKey)
  const agents = readCustomAgents(JSON.stringify(value ?? []))
  const [folder, setFolder] = useState('')
  const [prompt, setPrompt] = useState('')
  const [command, setCommand] = useState('')
  const setSetting = useSetSetting()
  const start = useMutation({
    mutationFn: () =>
      agent.startSession({
        adapterId: customAgentAdapterId(agents[0]!.id),
        worktreePath: folder,
        initialPrompt: prompt,
      }),
    onSuccess: ({ sessionId }) => navigate({ to: '/session/$sessionId', params: { sessionId } }),
  })
  return (
    <div>
      <h1>New session</h1>
      <Input aria-label="Command" value={command} onChange={(event) => setCommand(event.currentTarget.value)} />
      <Button
        onClick={() =>
          setSetting.mutate({
            key: customAgentsKey,
            value: JSON.stringify([
              ...agents,
              { id: crypto.randomUUID(), name: 'Agent', command, args: [], env: {}, kind: 'acp' },
            ]),
          })
        }
      >
        Add agent
      </Button>
      <Input aria-label="Folder" value={folder} onChange={(event) => setFolder(event.currentTarget.value)} />
      <TextArea aria-label="Prompt" value={prompt} onChange={(event) => setPrompt(event.currentTarget.value)} />
      <Button onClick={() => start.mutate()}>Start</Button>
      {start.error?.message}
    </div>
  )
}
