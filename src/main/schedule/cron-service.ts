/** Runs prompts at their times. None can be scheduled yet. */
export class CronService {
  start(): void {}

  /** Looks for prompts that are due. */
  tick(): void {}

  stop(): void {}
}
