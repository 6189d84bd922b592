/*
 * Puts the three blocks of agent settings under one title and hands each the same section props;
 * no state is kept here.
 */
import { PageTitle } from '../rows'
import type { SectionProps } from '../section'
import { AgentIntegrationSettings } from './agent-integration-settings'
import { ControlApiSettings } from './control-api-settings'
import { SessionMonitoringSettings } from './session-monitoring-settings'

export const AgentsSection = (props: SectionProps) => (
  <>
    <PageTitle>Agents</PageTitle>
    <ControlApiSettings {...props} />
    <AgentIntegrationSettings {...props} />
    <SessionMonitoringSettings {...props} />
  </>
)
