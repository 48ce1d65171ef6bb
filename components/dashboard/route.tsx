// A phone holds the whole script as bytecode already; a browser fetches this part later (route.web.tsx).
export { DashboardScreen as DashboardRoute } from './DashboardScreen';
