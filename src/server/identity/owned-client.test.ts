/*
 * Checks that calls through the view run on a freshly built client, while plain values come from
 * the given one.
 */
import {expect, it, vi} from 'vitest';
import {ownedClient} from './owned-client';

function clientOf(session: string) {
  return {
    limit: 5,
    team: {
      session,
      // Reading `this` shows that the method is called on the built client's team, not on the
      // shared one.
      greet(name: string) {
        return Promise.resolve(`${name} by ${this.session}`);
      },
    },
  };
}

it('runs each call on a client built for a session of its own', async () => {
  let sessions = 0;
  const session = () => Promise.resolve(`session ${++sessions}`);
  // Promise.resolve looks for `then` on the view, which must be undefined there, or awaiting would
  // start a session.
  const view = await Promise.resolve(ownedClient(clientOf('shared'), session, clientOf));
  expect(view.limit).toBe(5);
  expect(sessions).toBe(0);
  expect(await view.team.greet('Ivan')).toBe('Ivan by session 1');
  expect(await view.team.greet('Oleg')).toBe('Oleg by session 2');
});

it('fails as its session does, and builds no client then', async () => {
  const refusal = new Error('another account');
  const build = vi.fn(clientOf);
  const view = ownedClient(clientOf('shared'), () => Promise.reject<string>(refusal), build);
  await expect(view.team.greet('Ivan')).rejects.toBe(refusal);
  expect(build).not.toHaveBeenCalled();
});
