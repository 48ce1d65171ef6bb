/**
 * Draws nothing at all, leaving the start route blank by itself.
 */
export default function IndexRoute() {
  return null;
}
