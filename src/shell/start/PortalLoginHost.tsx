/*
 * Mounts the portal login watcher and runs openAllForCabinet on approval.
 */
import {PortalLoginWatcher} from '#/account/cabinet/PortalLoginWatcher';
import {openAllForCabinet} from '#/team/hosts/open-for-cabinet';

export function PortalLoginHost() {
  return <PortalLoginWatcher onApproved={openAllForCabinet} />;
}
