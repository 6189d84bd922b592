/** What one plugin offers for a message. */
export interface PluginMentionGroup {
  pluginId: string
  title: string
  items: PluginMention[]
}

export interface PluginMention {
  id: string
  label: string
  detail?: string
  /** What is written into the message. */
  text: string
}
