/** A local TCP port on which a process listens. */
export interface ListeningPort {
  port: number
  pid: number
  command: string
  /** The process's working folder; empty when it can't be told. */
  cwd: string
}
