import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';

const STAGES = new Set(['LOCAL_GATE', 'TICKET_CONFIG', 'NODES', 'ISSUE_TICKET', 'CATALOGUE_TICKET_CONFIG', 'CATALOGUE_NODES']);
const CODE = /^[A-Z]{2,}(?:_(?:\d+|[A-Z][A-Z\d]*))*$/;
const MAX_CODE_LENGTH = 64;

/** Whether the text is a failure code behind the stage where a member connect failed, such as "NODES:HTTP_503". */
export function isStagedErrorCode(text: string): boolean {
  const colon = text.indexOf(':');
  const code = text.slice(colon + 1);
  return (
    colon > 0 &&
    STAGES.has(text.slice(0, colon)) &&
    code.length <= MAX_CODE_LENGTH &&
    !code.toLowerCase().startsWith(CONNECT_TICKET_PREFIX) &&
    CODE.test(code)
  );
}
