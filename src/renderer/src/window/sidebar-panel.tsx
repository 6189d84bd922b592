export function SidebarPanel() {
  return null
}
