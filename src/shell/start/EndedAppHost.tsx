import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {useEffect} from 'react';
import {appDb} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import {unansweredReports} from '#/reports/records/handed-over';
import {attempt, showError} from '#/ui/errors/show-error';
import {sameData} from '#/ui/hooks/query-runs';
import {endedForms, storeForms} from '#/widgets/forms/unfinished-forms';
import {finishErrand} from '#/widgets/photos/photo-errand';

type Route = {pathname: string; params: Record<string, string>};

const isSameRoute = (a: Route, b: Route) =>
  a.pathname === b.pathname && sameData(a.params, b.params);

const open = ({pathname, params}: Route) => router.push({pathname, params} as Href);

const reportRoute = (params: {objectId: string; id: string}): Route => ({
  pathname: '/report/[objectId]/[id]',
  params,
});

/**
 * Leads back to where the user was when the phone ended the app: to his forms, to a report that he handed
 * over, and with a photo he took.
 */
export function EndedAppHost() {
  useEffect(() => {
    let forms: readonly Route[] = [...endedForms(), ...unansweredReports(appDb).map(reportRoute)];
    const openForms = (except?: Route) => {
      // One screen may hold several.
      forms
        .filter(form => !except || !isSameRoute(form, except))
        .filter((form, place, all) => place === all.findIndex(other => isSameRoute(other, form)))
        .forEach(open);
      forms = [];
    };
    finishErrand(route => {
      openForms(route);
      open(route);
    })
      .catch(showError)
      .finally(openForms);
    // What isn't open again lies in the store alone.
    return onBackground(() => forms.length === 0 && attempt(storeForms));
  }, []);
  return null;
}
