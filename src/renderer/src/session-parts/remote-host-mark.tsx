import { useRemoteSessionState } from '../model/pushed/remote-states'
import { HostMark, type HostMarkProps } from './marks/host-mark'

interface RemoteHostMarkProps extends Omit<HostMarkProps, 'state'> {
  sessionId: string
}

/** The machine that a session runs on, with what this window hears of the connection. */
export const RemoteHostMark = ({ sessionId, ...props }: RemoteHostMarkProps) => (
  <HostMark {...props} state={useRemoteSessionState(sessionId)} />
)
