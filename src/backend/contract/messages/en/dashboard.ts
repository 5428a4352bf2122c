/*
 * Texts of the dashboard: its segments and tabs, the search for a repository, and the questions
 * before agents are stopped or shut down.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * `attention` and `dashboardPanels` also hold keys that start with `dashboard.`, so a new key must
 * be compared with theirs before the families are merged. The plural forms change more than the
 * noun: 1 gives “1 agent is still running. Its conversation is kept.”, and 2 gives “2 agents are
 * still running. Their conversations are kept.” `automationsUnread` tells of unread runs without a
 * count.
 */
export const dashboard = {
  'dashboard.findingRepo.message': 'Orvane is looking for the repository that this belongs to.',
  'dashboard.findingRepo.title': 'Finding the repository',
  'dashboard.resizeListAndPreview': 'Resize the list and the preview',
  'dashboard.segment.agentGraph': 'Agent graph',
  'dashboard.segment.automations': 'Automations',
  'dashboard.segment.automationsNeedYou': {
    one: 'Automations, {count} run needs you',
    other: 'Automations, {count} runs need you',
  },
  'dashboard.segment.automationsUnread': 'Automations, with unread runs',
  'dashboard.segment.insights': 'Insights',
  'dashboard.stage.shutDownAgentsConfirm': 'Shut down',
  'dashboard.stage.shutDownAgentsTitle': 'Shut down the agents?',
  'dashboard.stage.stopAgentsBody': {
    one: '{count} agent is still running. Its conversation is kept.',
    other: '{count} agents are still running. Their conversations are kept.',
  },
  'dashboard.stage.stopAgentsConfirm': 'Stop',
  'dashboard.stage.stopAgentsTitle': 'Stop the agents?',
  'dashboard.tabs.nameLabel': 'Tab name',
  'dashboard.tabs.starterTasks': 'Tasks',
  'dashboard.tabs.starterTodo': 'To do',
  'dashboard.type.session': 'Session',
} as const satisfies MessageCatalog
