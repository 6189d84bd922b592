/** A cat's head, drawn like the other icons. */
export const GitHubMark = ({ size }: { size: number }) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    <path d="M5 3.500c1.900.1 3.300.9 4.400 1.800a13 13 0 0 1 5.200 0c1.100-.9 2.500-1.700 4.400-1.800.6 1.700.6 3.400.1 5A7.500 7.500 0 0 1 20.500 13c0 5-3.300 7.500-8.500 7.500S3.500 18 3.500 13c0-1.700.5-3.200 1.400-4.500-.5-1.600-.5-3.300.1-5z" />
    <path d="M9 13v1.500M15 13v1.500" />
  </svg>
)
